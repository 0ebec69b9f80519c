/*
 * Builds sessions from raw agent answers and checks what the shared helpers derive from their
 * options. The session helper puts one answer through applyAnswer, and later news goes through
 * applyConfigUpdate on the same object, so the order of steps within a test matters. The last
 * cases try mapToAgentMode alone, without a session.
 */
import { expect, it } from 'vitest'
import { deriveACPCurrentModelId, deriveACPCurrentReasoningValue, deriveACPModelOptions, findConfigOption } from '#shared/agents/configOptions.ts'
import { ASK_MODE_ID, mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { applyAnswer, applyConfigUpdate, createAgentSession } from './agentSession.ts'

function session(answer: object) {
  const session = createAgentSession('a', '/project')
  applyAnswer(session, answer)
  return session
}
const modeOption = (currentValue: string) => ({ id: 'mode', category: 'mode', currentValue, options: [{ value: 'read-only', name: 'Read-only', description: 'Asks before edits' }, { value: 'agent', name: 'Auto review' }] })

it('reads a model list that names a model once for each reasoning level', () => {
  const begun = session({ models: {
    currentModelId: 'm[high]',
    availableModels: [
      { modelId: 'm[low]', name: 'M (low)', description: 'A model. Thinks little' },
      { modelId: 'm[high]', name: 'M (high)', description: 'A model. Thinks much' },
      { modelId: 'n', name: 'N (new)' },
      { modelId: 'o[max]', name: 'O (max)' },
    ],
  } })
  const { configOptions } = begun
  // Four entries give three choices, since both entries of m share one key. 'M (high)' loses its
  // bracket because the id has a level, while 'N (new)' keeps it because n has none.
  expect(deriveACPModelOptions(configOptions)).toEqual([{ id: 'm', label: 'M', description: 'A model' }, { id: 'n', label: 'N (new)' }, { id: 'o', label: 'O' }])
  expect(deriveACPCurrentModelId(configOptions)).toBe('m')
  expect(deriveACPCurrentReasoningValue(configOptions)).toBe('high')
  // The reasoning option comes second because applyAnswer adds the model option first.
  expect(configOptions[1]!.options).toEqual([{ value: 'low', name: 'low', description: 'Thinks little' }, { value: 'high', name: 'high', description: 'Thinks much' }])
  // Later news names the levels of the current model alone.
  applyConfigUpdate(begun, { configOptions: [{ id: 'model', currentValue: 'n' }] })
  // The update names no levels, so these must have been carried over from the first answer.
  expect(findConfigOption(begun.configOptions, 'model')!.levelsByModel).toMatchObject({ m: [{ value: 'low' }, { value: 'high' }], o: [{ value: 'max' }] })
})

it('takes the modes from the setting and not from the list beside it', () => {
  // The blank id and the bare 5 are dropped, and the mode option then overrides 'old' from the
  // list.
  const begun = session({ modes: { currentModeId: 'old', availableModes: [{ id: 'old' }] }, configOptions: [modeOption('agent'), { id: ' ' }, 5] })
  expect(begun).toMatchObject({ currentModeId: 'agent', availableModes: [{ id: 'read-only', name: 'Read-only', description: 'Asks before edits' }, { id: 'agent', name: 'Auto review' }] })
  // The option itself is the update here, so its options must be read as choices and not as
  // settings.
  applyConfigUpdate(begun, modeOption('read-only'))
  expect(begun.currentModeId).toBe('read-only')
  applyConfigUpdate(begun, { configOptions: [] })
  expect(begun.configOptions).toEqual([])
})

it.each([
  ['Claude', ['default', 'acceptEdits', 'plan', 'auto'], 'default'],
  ['Codex', ['read-only', 'workspace-write', 'agent'], 'read-only'],
  ['OpenCode', ['build', 'plan'], null],
])('finds the mode in which %s asks', (_, ids, mode) => {
  expect(mapToAgentMode(ids.map(id => ({ id, name: id })), ASK_MODE_ID)).toBe(mode)
})
