import { formatNumber } from '#ui/core/i18n/languageFormats.ts'

/** "$1,234.50", where the program's language puts the sign. */
export function formatDollars(value: number, options?: Intl.NumberFormatOptions): string {
  return formatNumber(value, { style: 'currency', currency: 'USD', currencyDisplay: 'narrowSymbol', ...options })
}

/** "$1.50", and "$0.0042" for what costs less than a few cents. */
export function formatCost(value: number): string {
  return formatDollars(value, value > 0 && value < 0.1 ? { minimumFractionDigits: 0, maximumSignificantDigits: 2 } : {})
}

/** "$0.075" for a million tokens, from the dollars for one: prices of tokens go down to fractions of a cent. */
export const costPerTokenToMillions = (cost: number): string => formatDollars(cost * 1e6, { maximumFractionDigits: 4 })

/** "0.50", always with the given number of decimals. */
export function formatDecimal(value: number, decimals = 2): string {
  return formatNumber(value, { minimumFractionDigits: decimals, maximumFractionDigits: decimals, useGrouping: false })
}

export function useNumberFormats() {
  return {
    /** "1.2K" */
    getCompactNotation: (value: number): string => formatNumber(value, { notation: 'compact' }),
    /** "1,234.57", in the program's language: a German reads "207,000" as 207. */
    getCommaSeperatedNotation: (value: number): string => formatNumber(value, { maximumFractionDigits: 2 }),
    formatDecimal,
  }
}
