// eslint-disable-next-line no-control-regex
const UNWANTED = /[\uFFFD\u0000-\u0008\v\f\u000E-\u001F\u007F]/g

/** Without replacement and control characters; tabs and line breaks stay. */
export const sanitizeModelText = (text: string | null | undefined): string => text?.replace(UNWANTED, '') ?? ''
