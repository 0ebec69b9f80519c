const COLORS: Record<string, string> = {
  active: 'bg-success/10 text-success',
  expired: 'bg-error/10 text-error',
  revoked: 'bg-error/10 text-error',
  suspended: 'bg-orange-500/10 text-orange-700 dark:text-orange-300',
}

/** The classes of the small pill that shows a status. */
export function statusBadgeClass(status: string): string {
  return `rounded-full px-2 py-0.5 text-xs font-medium ${COLORS[status] ?? 'bg-warning/10 text-warning'}`
}
