import type { SearchInfo } from '../searchInfo.ts'

/** Search engines take a plain date, and one stored as a moment means the day that the user saw. */
function toPlainDate(date: string): string {
  const moment = new Date(date)
  if (/^\d{4}-\d\d-\d\d$/.test(date) || Number.isNaN(moment.getTime()))
    return date
  return [moment.getFullYear(), moment.getMonth() + 1, moment.getDate()].map(part => String(part).padStart(2, '0')).join('-')
}

/** Domains as an operator; what holds one already stays as it is. */
function siteOperator(domains: string): string {
  return domains.includes('site:') ? domains : domains.split(/[\s,]+/).filter(Boolean).map(domain => `site:${domain}`).join(' OR ')
}

/** The user's query with the operators that stand for a split's options. */
export function makeSearchQuery(query: string, { limitByDomain = '', extraOperators = '', dateRange }: SearchInfo, hasDates: boolean): string {
  const [after, before] = (hasDates && dateRange) || []
  return [
    siteOperator(limitByDomain.trim()),
    before && `before:${toPlainDate(before)}`,
    after && `after:${toPlainDate(after)}`,
    extraOperators.trim(),
    query,
  ].filter(Boolean).join(' ')
}
