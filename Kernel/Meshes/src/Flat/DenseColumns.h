#pragma once
// Work on small dense matrices whose columns lie one after the other in memory.

/// Takes the products of other columns from columns: to[i, j] -= sum over k of by[j, k] from[i, k], for all rows i from
/// j on. The strides lead from one column to the next.
void QORTakeProducts(double* ioTo, int iToStride, const double* iFrom, const double* iBy, int iFromStride, int iRows,
                     int iCount, int iTerms);
/// L of the first columns of a positive matrix of which the lower half is given, in place; all rows follow. False when
/// it is not positive.
bool QORFactoriseColumns(double* ioColumns, int iRows, int iCount);
/// With these columns: solves for the first values and takes what they account for from the others.
void QORSolveDown(const double* iColumns, int iRows, int iCount, double* ioValues);
/// The way back: the first values from the others.
void QORSolveUp(const double* iColumns, int iRows, int iCount, double* ioValues);
