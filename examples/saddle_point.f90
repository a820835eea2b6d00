! A saddle-point problem by the direct solver: the least x'Ax/2 - x'f with a condition on each three neighbours of x.
! The matrix (A B'; B 0) has a positive eigenvalue for each unknown, and a negative one for each condition.
program saddle_point
  use iso_c_binding
  implicit none
  interface
    subroutine solver(handle, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, params, msglvl, b, x, error) &
        bind(C, name="ozr_qbx_lp64_quorbex")
      use iso_c_binding
      type(c_ptr) :: handle(64)
      integer(c_int32_t) :: maxfct, mnum, mtype, phase, n, ia(*), ja(*), perm(*), nrhs, params(64), msglvl, error
      real(c_double) :: a(*), b(*), x(*)
    end subroutine
  end interface
  integer(c_int32_t), parameter :: unknowns = 3000, conditions = unknowns / 3, n = unknowns + conditions
  integer(c_int32_t), parameter :: symmetric = -2, all_phases = 13, release = -1
  type(c_ptr) :: handle(64) = c_null_ptr
  integer(c_int32_t) :: params(64) = 0, ia(n + 1), ja(3 * unknowns), perm(1), error, i, k
  real(c_double) :: a(3 * unknowns), b(n), x(n), residual(n)

  k = 1
  do i = 1, unknowns            ! rows of the upper triangle
    ia(i) = k
    call add(i, 2.5d0)
    if (i < unknowns) call add(i + 1, -1d0)
    call add(unknowns + (i + 2) / 3, 1d0)
  end do
  ia(unknowns + 1:) = k         ! the conditions have no entries of their own
  b = 1

  call solver(handle, 1, 1, symmetric, all_phases, n, a, ia, ja, perm, 1, params, 0, b, x, error)
  if (error /= 0) error stop "not solved"
  residual = b
  do i = 1, unknowns
    do k = ia(i), ia(i + 1) - 1
      residual(i) = residual(i) - a(k) * x(ja(k))
      if (ja(k) /= i) residual(ja(k)) = residual(ja(k)) - a(k) * x(i)
    end do
  end do
  ! params count from 1 here, so OZR_SOLVER_POSITIVE + 1 and OZR_SOLVER_NEGATIVE + 1.
  print '(i0, a, i0, a, es7.1)', params(22), " positive, ", params(23), " negative, residual ", maxval(abs(residual))
  if (params(22) /= unknowns .or. params(23) /= conditions .or. maxval(abs(residual)) > 1d-10) error stop "wrong"
  call solver(handle, 1, 1, symmetric, release, n, a, ia, ja, perm, 1, params, 0, b, x, error)

contains
  subroutine add(column, value)
    integer(c_int32_t), intent(in) :: column
    real(c_double), intent(in) :: value
    ja(k) = column
    a(k) = value
    k = k + 1
  end subroutine
end program
