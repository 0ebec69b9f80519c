import type { FeatureChatHandoff } from '#ui/core/featureChatHandoff.ts'
import type { ChatSplit, SplitAttributes, SplitRenderingProps } from './chatSplit.ts'

/** One split as a saved preset describes it. */
export interface PresetSplit {
  attributes: SplitAttributes
  renderingProps: Partial<SplitRenderingProps>
  turnstile?: FeatureChatHandoff['turnstile']
}

interface SessionExtensions {
  /** The splits of a saved preset; nothing when there is no such preset. */
  findPresetSplits?: (presetId: string) => Promise<PresetSplit[] | undefined>
  /** Runs once the preset's splits stand, for settings that name them. */
  afterPreset?: (presetId: string, splits: ChatSplit[]) => unknown
  /** Puts the steps that a studio handed over into the split's queue. */
  startTurnstile?: (splitId: string, turnstile: NonNullable<FeatureChatHandoff['turnstile']>) => void
  /** Ends a coding agent's session; throws when the desktop process could not be asked. */
  endAgentSession?: (sessionId: string) => Promise<unknown>
}

/** What higher rooms do when splits open and close. They fill it in when they register. */
export const sessionExtensions: SessionExtensions = {}
