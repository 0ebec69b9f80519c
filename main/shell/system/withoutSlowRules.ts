/** Each further star multiplies the ways in which a long path can be tried. */
const MOST_STARS = 5

/** Leaves out of a text like .gitignore what would keep a search busy for minutes. Such files may come from anybody. */
export const withoutSlowRules = (rules: string): string => rules.split('\n').filter(rule => (rule.match(/\*+/g)?.length ?? 0) <= MOST_STARS).join('\n')
