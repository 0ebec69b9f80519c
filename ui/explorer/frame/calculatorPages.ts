import { addressOf, hasAddress } from '#shared/addresses.ts'

/** All pages that share the frame; a build may lack some. Labels are message keys. */
export const CALCULATOR_PAGES = [
  { label: 'modelMatchmaker.title', route: '/model-matchmaker' },
  { label: 'contextExplorer.title', route: '/context-explorer' },
]

export type CalculatorSource = 'matchmaker' | 'context-explorer' | ''

/** The maker's site, which is told from which page the user comes; nothing while there is none. */
export function makerSiteLink(source: CalculatorSource): string | undefined {
  return hasAddress('website') ? `${addressOf('website')}${source && `?utm_source=${source}`}` : undefined
}
