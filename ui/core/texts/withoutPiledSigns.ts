const PILED_SIGNS = /(\p{M}{100})\p{M}+/gu

/** Signs that are put on a letter: browsers take minutes to draw thousands of them on the same one. */
export const withoutPiledSigns = (text: string): string => text.replace(PILED_SIGNS, '$1')
