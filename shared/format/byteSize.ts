const units = ['B', 'KB', 'MB', 'GB', 'TB']

/** "1.5 KB": steps of 1000, always with the given number of decimals. */
export function formatByteSize(count: number | null | undefined, decimals = 1): string {
  if (!count || !Number.isFinite(count))
    return '0 B'
  // log10 is exact for powers of ten, the quotient of two natural logarithms is not.
  const step = Math.min(Math.max(Math.floor(Math.log10(count) / 3), 0), units.length - 1)
  return `${(count / 1000 ** step).toFixed(decimals)} ${units[step]}`
}
