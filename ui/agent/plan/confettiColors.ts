/** Greens, as for all that has succeeded. */
export const CONFETTI_COLORS = ['#10b981', '#34d399', '#6ee7b7', '#a7f3d0', '#14b8a6', '#5eead4']
