/** Some write the sign themselves that lists show before a label. */
export const plainLabel = (label = ''): string => label.trim().replace(/^#/, '').trim()
