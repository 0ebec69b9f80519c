/** Stands at both ends of a crossed-out text, until all of the text is known. */
export const STRUCK = '\uFDD0'

export const strike = (text: string): string => text.trim() ? `${STRUCK}${text}${STRUCK}` : text

/** "~~penicillin~~". Words in several looks may have been crossed out together. */
export const nameStruck = (text: string): string => text.replace(/\uFDD0( *)\uFDD0/g, '$1').replaceAll(STRUCK, '~~')
