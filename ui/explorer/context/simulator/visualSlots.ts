import type { ChipType, TokenChip } from './tokenChips.ts'

export interface VisualSlot {
  key: number
  dominant: ChipType | 'empty'
  isDropping: boolean
  isPlaceholder: boolean
  isEntering: boolean
  isOom: boolean
}

/** More would be too thin to see. */
const MAX_SLOTS = 64

/** The window in slots of equal width. In a large one, each stands for several chips and looks like the one in its middle, or like a highlighted one. */
export function toVisualSlots(chips: TokenChip[], chipLimit: number, highlight?: ChipType): VisualSlot[] {
  const length = Math.max(chips.length, chipLimit)
  const count = Math.min(length, MAX_SLOTS)
  return Array.from({ length: count }, (_, key) => {
    const own = chips.slice(Math.floor(key * length / count), Math.floor((key + 1) * length / count))
    const chip = own.find(({ type }) => type === highlight) ?? own[Math.floor(own.length / 2)]
    return {
      key,
      dominant: chip?.type ?? 'empty',
      isDropping: chip?.exiting ?? false,
      isPlaceholder: chip?.placeholder ?? false,
      isEntering: chip?.entering ?? false,
      isOom: chip?.exitReason === 'oom',
    }
  })
}
