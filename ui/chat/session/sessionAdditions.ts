import type { FeatureChatHandoff } from '#ui/core/conversations/featureChatHandoff.ts'
import type { ChatSplit, SplitAttributes, SplitRenderingProps } from './chatSplit.ts'

type Turnstile = NonNullable<FeatureChatHandoff['turnstile']>

/** One split as a saved preset describes it. */
export interface PresetSplit {
  attributes: SplitAttributes
  renderingProps: Partial<SplitRenderingProps>
  turnstile?: Turnstile
  /** Runs as soon as the split stands, before it opens. */
  onMade?: (splitId: string) => void
}

declare module '#ui/core/room.ts' {
  interface Room {
    /** Runs when a split opens, before its first prompt is sent: for what has to be restored from its row. */
    openSplit?: ((splitId: string) => Promise<unknown>)[]
  }
  interface Answers {
    /** The splits of a saved preset; nothing when there is no such preset. */
    findPresetSplits: (presetId: string) => Promise<PresetSplit[] | undefined>
    /** Runs once the preset's splits stand, for settings that name them. */
    afterPreset: (presetId: string, splits: ChatSplit[]) => unknown
    /** Puts the steps that a studio or a preset brings into the split's queue. */
    startTurnstile: (splitId: string, turnstile: Turnstile) => unknown
    /** Puts into the composer's text what was typed beside it for its variables. In a step of a turnstile, those left empty stay: another step may bring their values. */
    fillVariables: (splitId: string, text: string, isStep?: boolean) => string
    /** Puts a prompt of the library into the composer, with the files that it names. Then its variables are asked for. */
    takeInPrompt: (splitId: string, text: string, put: (promptText: string) => void) => Promise<void>
  }
}
