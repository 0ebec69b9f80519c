/** The field to sort by: none without a direction, and with one always a field that is offered. */
export function alignSorting(sortBy: string, direction: 'default' | 'asc' | 'desc', options: string[]): string {
  if (direction === 'default')
    return ''
  return options.includes(sortBy) ? sortBy : options[0] ?? ''
}
