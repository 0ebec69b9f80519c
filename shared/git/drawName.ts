const ADJECTIVES = ['brisk', 'calm', 'clever', 'eager', 'fuzzy', 'gentle', 'lively', 'nimble', 'rapid', 'steady']
const NOUNS = ['otter', 'falcon', 'badger', 'lynx', 'orca', 'heron', 'fox', 'beacon', 'ridge', 'harbor']

const below = (limit: number): number => Math.floor(Math.random() * limit)
const pick = (words: string[]): string => words[below(words.length)]!

/** Branches that the program has named for worktrees. */
export const OWN_BRANCHES = 'vorn/'

/** A name for a worktree or its branch, such as "calm-heron-3f2a". */
export const drawName = (): string => `${pick(ADJECTIVES)}-${pick(NOUNS)}-${below(0x10000).toString(16).padStart(4, '0')}`
