/** The time for a path grows with its depth to the power of a rule's stars. */
const MOST_STARS = 3
/** Even a rule that is left takes a second in 250 folders, and there may be hundreds. */
const DEEPEST = 50

/** Stars at a rule's end cost no time. */
const countStars = (rule: string) => (rule.match(/\*+/g)?.length ?? 0) - Number(/\*\/?\s*$/.test(rule))

/** Leaves out of a text like .gitignore what would keep a search busy for minutes. Such files may come from anybody. */
export const withoutSlowRules = (rules: string): string => rules.split('\n').filter(rule => countStars(rule) <= MOST_STARS).join('\n')

/** Whether something lies too deep to be looked for, by its path below the folder that is listed. */
export const isTooDeep = (relativePath: string): boolean => relativePath.split('/').length > DEEPEST
