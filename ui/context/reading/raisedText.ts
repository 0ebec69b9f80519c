const RAISED: Record<string, string> = { ...Object.fromEntries(Array.from('⁰¹²³⁴⁵⁶⁷⁸⁹', (sign, digit) => [digit, sign])), 'n': 'ⁿ', '+': '⁺', '-': '⁻', '−': '⁻', '–': '⁻' }

/** Plain text for what stands above the line: "10²" would otherwise be read as "102". Words such as the "st" of "1st" stay as they are. */
export const raise = (text: string): string => /^[\s\dn+\-−–.,/]*$/.test(text) ? text.replace(/[\dn+\-−–]/g, sign => RAISED[sign]!) : text
