import { formatNumber } from '#ui/core/i18n/languageFormats.ts'

const compact = new Intl.NumberFormat('en', { notation: 'compact' })
const dollars = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 2 })
/** Prices of tokens go down to fractions of a cent. */
const fineDollars = new Intl.NumberFormat('en-US', { style: 'currency', currency: 'USD', maximumFractionDigits: 4 })

/** "$0.075" for a million tokens, from the dollars for one. */
export const costPerTokenToMillions = (cost: number): string => fineDollars.format(cost * 1e6)

export const formatDecimal = (value: number, decimals = 2): string => value.toFixed(decimals)

export function useNumberFormats() {
  return {
    /** "1.2K" */
    getCompactNotation: (value: number): string => compact.format(value),
    /** "$1,234.50" */
    getUSDNotation: (value: number): string => dollars.format(value),
    /** "1,234.57", in the program's language: a German reads "207,000" as 207. */
    getCommaSeperatedNotation: (value: number): string => formatNumber(value, { maximumFractionDigits: 2 }),
    formatDecimal,
  }
}
