/** Lists show "#" before a label, and some users type it, too. */
export const plainLabel = (label = ''): string => label.trim().replace(/^#/, '').trim()
