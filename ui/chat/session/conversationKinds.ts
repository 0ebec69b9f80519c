/*
 * Translates between the names of a conversation's kind and a full set of boolean flags. One table
 * serves both directions: the builders hand their own test to `flagsWhere`, and `typeOfKind` goes
 * back from flags to the stored type.
 */
import type { FeatureChatHandoff } from '#ui/core/featureChatHandoff.ts'
import * as types from '#ui/core/constants/conversationTypes.ts'

/** What a conversation is besides a plain chat: its flag in memory, its stored type, and its name in the address of a new one. */
const KINDS = [
  { flag: 'isForgeCanvas', type: types.CONVERSATION_TEXT_TYPE_FORGE_CANVAS, mnemonic: 'fc' },
  { flag: 'isVapor', type: types.CONVERSATION_TEXT_TYPE_VAPOR, mnemonic: 'v' },
  { flag: 'isPersonaMode', type: types.CONVERSATION_TEXT_TYPE_PERSONA, mnemonic: 'pm', handoffKind: 'personaMode' },
  { flag: 'isCrewSession', type: types.CONVERSATION_TEXT_TYPE_CREW, mnemonic: 'crew', handoffKind: 'crewMode' },
  { flag: 'isAgentMode', type: types.CONVERSATION_TEXT_TYPE_AGENT_MODE, mnemonic: 'cd', handoffKind: 'agentMode' },
  { flag: 'isImageStudioSession', type: types.CONVERSATION_TEXT_TYPE_IMAGE_STUDIO, mnemonic: 'is' },
] as const

export type KindFlags = Record<typeof KINDS[number]['flag'], boolean>

function flagsWhere(matches: (kind: typeof KINDS[number]) => boolean): KindFlags {
  return Object.fromEntries(KINDS.map(kind => [kind.flag, matches(kind)])) as KindFlags
}

export const plainKind = (): KindFlags => flagsWhere(() => false)

export const kindOfType = (type: string | null | undefined): KindFlags => flagsWhere(kind => kind.type === type)

export function kindOfNewConversation(mnemonic?: string, handoff?: FeatureChatHandoff | null): KindFlags {
  // Without the `in` test, a kind that has no `handoffKind` would match a missing handoff, since
  // undefined equals undefined. Mnemonic and handoff count separately: 'v' with a 'crewMode'
  // handoff sets both flags.
  return flagsWhere(kind => kind.mnemonic === mnemonic || ('handoffKind' in kind && kind.handoffKind === handoff?.conversationKind))
}

/** The stored type; nothing for a plain chat. */
export function typeOfKind(flags: Partial<KindFlags>): string | null {
  // The order of the table decides between several flags: `isVapor` with `isCrewSession` gives the
  // vapor type.
  return KINDS.find(({ flag }) => flags[flag])?.type ?? null
}

export const isPlainKind = (flags: Partial<KindFlags>): boolean => typeOfKind(flags) === null
