import type { TextItem } from 'pdfjs-dist/types/src/display/api.d.ts'

export type Line = readonly TextItem[]

export const leftOf = ({ transform }: TextItem): number => transform[4]
export const heightOf = ({ transform }: TextItem): number => transform[5]
export const isLevel = ({ transform: [a, b] }: TextItem): boolean => a > 0 && b === 0
/** A number that is equal for texts that run in the same direction. */
export const directionOf = ({ transform: [a, b] }: TextItem): number => Math.round(Math.atan2(b, a) * 100)
/** The size of the letters, whichever way the text runs. */
export const sizeOf = ({ transform: [a, b] }: TextItem): number => Math.hypot(a, b)
export const lettersIn = (texts: readonly TextItem[]): number => texts.reduce((sum, { str }) => sum + str.length, 0)
