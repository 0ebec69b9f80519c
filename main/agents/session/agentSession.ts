import type { ACPConfigOption, KnownConfigOption } from '#shared/agents/configOptions.ts'
import type { ACPAvailableCommand } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionMode } from '#shared/agents/sessionModes.ts'
import { findConfigOption, flattenACPConfigOptionChoices } from '#shared/agents/configOptions.ts'
import { resolveAvailableModeId } from '#shared/agents/sessionModes.ts'
import { isRecord } from '#shared/isRecord.ts'
import { createCallsToTell } from './callsToTell.ts'
import { readConfigOption, readConfigOptions, trimmed } from './readConfigOptions.ts'
import { modelOptionOf, reasoningOptionOf } from './readModelList.ts'
import { createToldSincePrompt } from './toldSincePrompt.ts'
import { createToolCalls } from './toolCalls.ts'

export interface SessionHistory {
  /** Marks the history that the page has asked for; without it none is passed on. */
  replayRequestId?: string
  /** The session whose copy this is; its history is told as that one's. */
  askedFor?: string
}

/** What is known of one session of an agent. */
export function createAgentSession(sessionId: string, workspacePath: string) {
  return {
    sessionId,
    workspacePath,
    configOptions: [] as ACPConfigOption[],
    availableModes: [] as ACPSessionMode[],
    currentModeId: null as string | null,
    availableCommands: [] as ACPAvailableCommand[],
    toolCalls: createToolCalls(),
    callsToTell: createCallsToTell(),
    told: createToldSincePrompt(),
    /** The agent is telling the session's history. */
    isLoading: false,
    /** From a load to the next prompt: the turns that the agent tells of meanwhile are old. */
    history: undefined as SessionHistory | undefined,
    /** The turn of the newest prompt, until it ends. */
    turn: undefined as { isCancelled: boolean } | undefined,
    /** Settles with the change of a setting that was asked for last. */
    lastChange: Promise.resolve() as Promise<unknown>,
  }
}

export type AgentSession = ReturnType<typeof createAgentSession>

function readModes(modes: unknown): ACPSessionMode[] {
  return (Array.isArray(modes) ? modes : []).flatMap((mode) => {
    const id = isRecord(mode) && trimmed(mode.id)
    const description = isRecord(mode) && trimmed(mode.description)
    return id ? [{ id, name: trimmed(mode.name) ?? id, ...description && { description } }] : []
  })
}

/** When an agent lists no modes, any mode may be right. */
export function knownModeId(modes: readonly ACPSessionMode[], id: string | undefined): string | null {
  return resolveAvailableModeId(modes, id) ?? (modes.length > 0 ? null : id ?? null)
}

function setConfigOptions(session: AgentSession, options: ACPConfigOption[]): void {
  // Agents list the levels of all models only when a session begins.
  const levelsByModel = findConfigOption(session.configOptions, 'model')?.levelsByModel
  const model = findConfigOption(options, 'model')
  session.configOptions = levelsByModel && model ? options.map(option => option === model ? { levelsByModel, ...model } : option) : options
  const option = findConfigOption(options, 'mode')
  if (!option)
    return
  const choices = flattenACPConfigOptionChoices(option.options)
  session.availableModes = readModes(choices.map(({ value, name, description }) => ({ id: String(value ?? ''), name, description })))
  session.currentModeId = knownModeId(session.availableModes, trimmed(String(option.currentValue ?? '')))
}

/** Replaces the option with the same id, or adds a new one. */
export function changeConfigOption(session: AgentSession, option: ACPConfigOption): void {
  const isKnown = session.configOptions.some(({ id }) => id === option.id)
  setConfigOptions(session, isKnown ? session.configOptions.map(other => other.id === option.id ? option : other) : [...session.configOptions, option])
}

function merge(options: ACPConfigOption[], known: KnownConfigOption, listed: ACPConfigOption | undefined): ACPConfigOption[] {
  const target = findConfigOption(options, known)
  if (!listed || !target)
    return listed ? [...options, listed] : options
  const choices = known === 'model' ? target.options ?? listed.options : listed.options
  const merged = {
    ...target,
    ...listed.currentValue !== undefined && { currentValue: listed.currentValue },
    ...choices && { options: choices },
    ...listed.levelsByModel && { levelsByModel: listed.levelsByModel },
  }
  return options.map(option => option === target ? merged : option)
}

/** Reads what an agent answers when a session begins, is loaded or changed. */
export function applyAnswer(session: AgentSession, answer: unknown): void {
  if (!isRecord(answer))
    return
  if (isRecord(answer.modes)) {
    session.availableModes = readModes(answer.modes.availableModes)
    session.currentModeId = knownModeId(session.availableModes, trimmed(answer.modes.currentModeId))
  }
  const options = Array.isArray(answer.configOptions) ? readConfigOptions(answer.configOptions) : session.configOptions
  setConfigOptions(session, merge(merge(options, 'model', modelOptionOf(answer)), 'reasoning', reasoningOptionOf(answer)))
}

/** Reads an agent's own news of its settings: all of them, or one. */
export function applyConfigUpdate(session: AgentSession, update: Record<string, unknown>): void {
  // A single option has a list of the same name, with its choices.
  const single = readConfigOption(update.configOption) ?? readConfigOption(update)
  const options = [update.configOptions, single ? undefined : update.options].find(Array.isArray)
  const option = single ?? modelOptionOf(update)
  if (options)
    setConfigOptions(session, readConfigOptions(options))
  else if (option)
    changeConfigOption(session, option)
}
