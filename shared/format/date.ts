const format = new Intl.DateTimeFormat('en-US', { year: 'numeric', month: 'short', day: 'numeric' })

/** "Jan 5, 2025", the same in both processes. */
export function formatDate(date: Date | number | string): string {
  const parsed = new Date(date)
  return Number.isNaN(parsed.getTime()) ? '' : format.format(parsed)
}
