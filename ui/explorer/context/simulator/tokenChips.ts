export type ChipType = 'system' | 'input' | 'output'

/** A block of the context window. */
export interface TokenChip {
  id: number
  type: ChipType
  /** Is just appearing. */
  entering: boolean
  /** Is on its way out and no longer counts. */
  exiting: boolean
  /** Its place is kept, but it does not show yet. */
  placeholder: boolean
  /** "oom" lies past the limit of an engine that has none, and stays. */
  exitReason?: 'truncated' | 'oom'
}

export const EXPLORER_TOKENS_PER_CHIP = 256

/** Even a single token takes a whole chip. */
export const toChips = (tokens: number): number => Math.ceil(Math.max(0, tokens) / EXPLORER_TOKENS_PER_CHIP)
