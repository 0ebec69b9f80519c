/*
 * Checks the path from a stored replacement to the finished prompt: texts are saved through the
 * settings, and the builders then read them back. The first group covers active, switched-off,
 * reset and damaged replacements, and the last test covers the built-in texts.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { fetchAllCustomPrompts, fetchCustomPrompt, resetCustomPrompt, saveCustomPrompt } from './customPrompts.ts'
import * as build from './promptBuilders.ts'

// Runs before each test, because the cases save different texts under the same prompt ids.
beforeEach(openTestWorkspaceDb)

describe('the user\'s own prompts', () => {
  it('serve until they are switched off or reset', async () => {
    await saveCustomPrompt({ promptId: 'titleGeneration', customPrompt: 'Name it: {INPUT} {INPUT}' })
    // "$&" means something to a replacement pattern and nothing in a conversation.
    expect(await build.buildTitleGenerationPrompt('a $& b')).toBe('Name it: a $& b a $& b')

    // Switching off keeps the text: the builder returns to the default, while the list still shows
    // "Off" as the custom version.
    await saveCustomPrompt({ promptId: 'titleGeneration', customPrompt: 'Off', isActive: false })
    expect(await build.buildTitleGenerationPrompt('talk')).toMatch(/# INPUT:\n\ntalk$/)
    expect((await fetchAllCustomPrompts()).unwrap().find(({ id }) => id === 'titleGeneration')).toMatchObject({ customPrompt: 'Off', hasCustomVersion: true, isActive: false })

    await resetCustomPrompt('titleGeneration')
    expect((await fetchCustomPrompt('titleGeneration')).unwrap()).toBeNull()
  })

  it('are refused for an unknown id, and damaged ones are passed over', async () => {
    // "toString" exists on every plain object by inheritance, so it shows that the id check looks
    // at own keys only.
    expect(await saveCustomPrompt({ promptId: 'toString', customPrompt: 'x' })).toMatchObject({ error: { message: 'Invalid prompt ID: toString' } })
    // Written straight to the settings, since saveCustomPrompt serialises its input and could not
    // produce broken JSON.
    await saveSettingValueByKey('customPrompts.titleGeneration', '{broken', true)
    expect((await fetchCustomPrompt('titleGeneration')).isErr).toBe(true)
    expect(await build.buildTitleGenerationPrompt('talk')).toContain('# IDENTITY')
  })

  // Each row holds a prompt id, the stored text, the call and the expected prompt. "Look closely"
  // lacks {INPUT} and gets a label and the value at its end, while "Read {INPUT} well" is filled
  // in place. The blank pull-mode text gives way to the default.
  it.each<[string, string, () => Promise<string>, string | RegExp]>([
    ['attachmentsImageAnalysis', 'Look closely', () => build.buildImageAnalysisPrompt('a.png'), 'Look closely\n\nImage context:\na.png'],
    ['attachmentsDocumentAnalysis', 'Read {INPUT} well', () => build.buildDocumentAnalysisPrompt('a.md'), 'Read a.md well'],
    ['rtdSynthesize', 'Search well', () => build.buildWebQueryPrompt(' only news '), 'Search well\nTake this into account: only news'],
    ['knowledgeStackContext', 'Use {CONTENT} this', () => build.buildKnowledgeStackContextPrompt('chunks', 'prefix'), 'Use  this\nchunks\n'],
    ['attachmentsPullMode', '   ', () => build.buildAttachmentsPullModePrompt('meta'), /^You are in dynamic pull mode[\s\S]+\nmeta\n\n<ATTACHMENTS_PULL_MODE_PROTOCOL>/],
  ])('of "%s" get what they leave no place for', async (promptId, customPrompt, result, expected) => {
    await saveCustomPrompt({ promptId, customPrompt })
    if (typeof expected === 'string')
      expect(await result()).toBe(expected)
    else
      expect(await result()).toMatch(expected)
  })
})

it('built-in prompts are filled completely', async () => {
  expect(await build.buildWebQueryPrompt()).toMatch(/Today is \w{3} \w{3} \d/)
  expect(await build.buildKnowledgeStackContextPrompt('chunks', 'prefix')).toBe('prefix\nchunks\n')
  expect(await build.buildRTDContextPrompt('## SOURCE 1:\nx', false)).not.toMatch(/\{\w+\}|square brackets/)
  // The source contains a name that the builder does fill, yet it stays as written, because
  // inserted values are not scanned again.
  expect(await build.buildRTDContextPrompt('Write {real_time_data} here')).toMatch(/\n\nWrite \{real_time_data\} here$/)
  // The blank persona name gets the substitute, and " Ada ", "Ada" and "" shrink to one line.
  // [^-]+ makes sure that the first hyphen is the one of that line.
  expect(await build.buildCrewModeBackgroundPrompt({ currentPersonaName: ' ', crewPersonaNames: [' Ada ', 'Ada', ''] })).toMatch(/^You are Unnamed Persona,[^-]+\n- Ada\n\n/)
  // Anchored at the start: an empty system prompt must not leave blank lines before the text.
  expect(await build.buildContextShieldSummaryAttachPrompt('', 'sum')).toMatch(/^Use the following context summary[\s\S]+\n\nsum$/)
  // This provider name is compared in lower case and leads to a fixed text that mentions neither
  // the name nor the error.
  expect(build.buildRTDErrorPrompt('Pellore', 'secret')).not.toMatch(/Pellore|secret/)
  expect(build.buildRTDErrorPrompt('Tavily', 'quota')).toContain('data from "Tavily"')
})
