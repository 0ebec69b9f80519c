/*
 * Tests split presets from storing to archives against a test database that is opened anew for
 * each case, with files kept in the `storedFiles` map. A second database, `other`, plays the
 * target when presets are copied between workspaces. The cases cover validation and order,
 * template helpers, copying, attachment removal, missing parts, and archives that are exported,
 * imported or refused.
 */
import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import type { SplitPresetTemplate } from '../schema/splitPresets.ts'
import { strToU8, unzipSync, zipSync } from 'fflate'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestClient, openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { saveAttachments } from '../attachments/attachments.ts'
import { prepareWorkspaceDatabase } from '../database/workspaceDb.ts'
import { addPersona } from '../personas/personas.ts'
import { schemaAttachments, schemaSplitPresets } from '../schema/schema.ts'
import { fullAttachmentPath } from '../workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { copyPresetToWorkspaces } from './copyPreset.ts'
import { findMissingParts, withoutParts } from './missingParts.ts'
import { exportSplitPresets, importSplitPresetsArchive } from './presetArchives.ts'
import { findSplitPresetsByAttachment, removeAttachmentFromSplitPresetTemplate, removeAttachmentsFromAllSplitPresets } from './presetAttachments.ts'
import { cloneSplitPresetTemplate, normalizeSplitPresetTemplates, removeSplitPresetTemplate } from './presetTemplates.ts'
import { copySplitPresetRow, listSplitPresets, saveNewSplitPreset, updateSplitPresetById } from './splitPresets.ts'

/**
 * Set by the copying test before it is needed; the mock below reads it only when work is handed
 * over.
 */
let other: WorkspaceDatabase
// Whatever workspace is asked for, the work runs on `other`.
vi.mock('../exchange/withWorkspaceDatabase.ts', () => ({ withWorkspaceDatabase: (_: unknown, work: (db: WorkspaceDatabase) => unknown) => work(other) }))
vi.mock('../files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)

const workspace = { slug: 'w' }
/**
 * Answers no to whatever the import asks.
 */
const refuse = async () => false
const providers = { ids: [], onForeign() {} }
const modelInfo = { id: 'm', providerId: 'p' }
const refs = (...ids: string[]) => ids.map(id => ({ id, isSelected: true }))
const save = async (name: string, templates: SplitPresetTemplate[]) => (await saveNewSplitPreset({ name, templates })).unwrap()
const stored = async () => (await listSplitPresets()).unwrap()

beforeEach(async () => {
  // Some cases fail on purpose, and their errors would fill the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  storedFiles.clear()
  await openTestWorkspaceDb()
})

it('keeps presets in the order of their making, and refuses what is none', async () => {
  const first = await save('First', [{ modelInfo, splitSize: 30 }])
  await save('Second', [{}])
  expect(first).toMatchObject({ type: 'conversationText', templates: [{ modelInfo, splitSize: 30 }] })
  // The copy has the same templates, but a name that is still free.
  expect((await copySplitPresetRow(first)).unwrap()).toMatchObject({ name: 'First 2', templates: first.templates })
  expect((await stored()).map(({ name }) => name)).toEqual(['First', 'Second', 'First 2'])
  // The name is trimmed before its length is checked, so a blank one is empty.
  expect((await saveNewSplitPreset({ name: ' ', templates: [] })).isErr).toBe(true)
  // The preset itself is valid here; it fails because no row has that id.
  expect((await updateSplitPresetById('gone', { name: 'X', templates: [] })).isErr).toBe(true)
})

describe('templates', () => {
  const settings = { shadowPersonaId: 's', isActive: true, monitoredSplits: ['a'] }

  it('can be told from each other, however they were stored', () => {
    // Four entries give three templates: null is dropped, the second "a" gets a new id because the
    // first has taken it, and the empty one gets an id as well.
    const ids = normalizeSplitPresetTemplates([{ id: 'a', splitSize: 20 }, { id: 'a' }, {}, null]).map(({ id }) => id)
    expect(ids[0]).toBe('a')
    expect(new Set(ids).size).toBe(3)
    expect(normalizeSplitPresetTemplates(undefined)).toEqual([])
  })

  it.each([
    ['goes to the first that remains', [{ id: 'a' }, { id: 'b', conversationShadowPersonaSettings: settings }, { id: 'c' }], 'b', [settings, undefined]],
    ['stays where it is', [{ id: 'a' }, { id: 'b', conversationShadowPersonaSettings: settings }], 'a', [settings]],
    ['goes with the last one', [{ id: 'b', conversationShadowPersonaSettings: settings }], 'b', []],
  ])('what is said of the whole conversation %s', (_, templates, id, expected) => {
    // In the first case "b" goes and "a" inherits its settings, while "c" gets none. In the second
    // "b" has settings of its own and keeps them. In the third nothing remains to take them.
    expect(removeSplitPresetTemplate<SplitPresetTemplate>({ templates, id }).map(template => template.conversationShadowPersonaSettings)).toEqual(expected)
  })

  it('a clone is another split and says nothing of the conversation', () => {
    const clone = cloneSplitPresetTemplate({ id: 'a', sourceSplitId: 's', userPrompt: 'Hi', conversationShadowPersonaSettings: settings })
    // Both ids must be new, or the clone would pass for the split it was made from.
    expect(clone).toEqual({ id: expect.not.stringMatching(/^a$/), sourceSplitId: expect.not.stringMatching(/^s$/), userPrompt: 'Hi' })
  })
})

it('goes to another workspace with its files, once for each name', async () => {
  // A Pinia store cannot be used before a Pinia is active.
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
  // A second database beside the open one, with its tables prepared by hand.
  const client = openTestClient()
  await prepareWorkspaceDatabase(client)
  other = client.getDatabase()
  storedFiles.set(fullAttachmentPath('default', 'plan.pdf'), new File(['Plan'], 'plan.pdf'))
  await saveAttachments([{ id: 'a', type: 'document', name: 'Plan', fileId: 'plan.pdf' }])
  const preset = await save('Trio', [{ modelInfo, selectableAttachments: refs('a') }])
  const copy = async (name: string) => (await copyPresetToWorkspaces({ ...preset, name }, [{ slug: 'work' }])).unwrap()
  // The copies run one after another. The second finds "Trio" there and adds nothing; the third
  // has the same source but a new name, and since the preset's id does not travel, it counts as
  // another preset.
  expect([await copy('Trio'), await copy('Trio'), await copy('Renamed')]).toEqual([1, 0, 1])
  expect(await other.select().from(schemaSplitPresets)).toMatchObject(['Trio', 'Renamed'].map(name => ({ name, templates: preset.templates })))
  // Two presets arrived with the same attachment, which is still stored once.
  expect(await other.select().from(schemaAttachments)).toMatchObject([{ id: 'a', name: 'Plan' }])
  expect(storedFiles.has(fullAttachmentPath('work', 'plan.pdf'))).toBe(true)
})

it('lets go of deleted attachments and touches nothing else', async () => {
  const { id } = await save('One', [{ selectableAttachments: refs('a', 'b') }, { userPrompt: 'none' }, { selectableAttachments: refs('a') }])
  await save('Other', [{ selectableAttachments: refs('c') }])
  expect(await findSplitPresetsByAttachment('a')).toMatchObject([{ id }])
  // Position 2 is the third template; the first refers to "a" too and must keep it.
  const [changed] = await removeAttachmentFromSplitPresetTemplate(id, 'a', 2)
  expect(changed!.templates).toEqual([{ selectableAttachments: refs('a', 'b') }, { userPrompt: 'none' }, { selectableAttachments: [] }])
  // No preset refers to "z", which does no harm, and "Other" is not among the changed ones.
  expect((await removeAttachmentsFromAllSplitPresets(['a', 'z'])).map(({ name }) => name)).toEqual(['One'])
  expect((await stored())[0]!.templates[0]).toEqual({ selectableAttachments: refs('b') })
})

it('knows what a preset names and nobody has any more', async () => {
  const { id } = (await addPersona({ name: 'Ann', systemPrompt: { text: '' } })).unwrap()
  // Ann exists, and nothing else that is named here does. "t" is named by both templates.
  const templates = [{ personaInfo: { id }, toolsetsInfo: { toolsetIds: ['t', 'u'] } }, { personaInfo: { id: 'gone' }, toolsetsInfo: { toolsetIds: ['t'] }, selectableAttachments: refs('a'), conversationShadowPersonaSettings: { shadowPersonaId: 's', isActive: true, monitoredSplits: [] } }]
  const missing = await findMissingParts(templates)
  // "t" is listed once, and kinds with nothing missing have no key.
  expect(missing).toEqual({ persona: ['gone'], toolset: ['t', 'u'], attachment: ['a'], shadowPersona: ['s'] })
  // Lists are emptied, single references become null, and the first template gains no attachments
  // field.
  expect(templates.map(template => withoutParts<SplitPresetTemplate>(template, missing))).toEqual([
    { personaInfo: { id }, toolsetsInfo: { toolsetIds: [] } },
    { personaInfo: null, toolsetsInfo: { toolsetIds: [] }, selectableAttachments: [], conversationShadowPersonaSettings: null },
  ])
})

describe('archives', () => {
  // Neither the folder nor the file name is that of a real export; the import must find the
  // payload all the same.
  const packed = (content: object) => new Blob([zipSync({ 'deep/any.json': strToU8(JSON.stringify(content)) })])

  it('carry presets with their files into another workspace, beside one of the same name', async () => {
    await saveAttachments(['a', 'sent'].map(id => ({ id, type: 'document', name: id, fileId: `${id}.txt` })))
    for (const id of ['a', 'sent'])
      storedFiles.set(`workspaces/w/attachments/${id}.txt`, new File(['text'], `${id}.txt`))
    // The file "gone" was deleted since, and "sent" belongs to a message of the chat.
    await save('Review', [{ selectableAttachments: [...refs('a', 'gone'), { id: 'sent', isSelected: false }], turnstileEntries: [{ prompt: 'Go', partialSelectableAttachments: refs('a', 'gone') }], turnstileUserInputVariables: { guest: 'Mrs Meier' } }])
    const { archive } = (await exportSplitPresets(await stored(), workspace)).unwrap()

    // A fresh database without files stands for the receiving workspace, where the name "Review"
    // is then taken.
    await openTestWorkspaceDb()
    storedFiles.clear()
    await save('Review', [])
    const [imported] = (await importSplitPresetsArchive(archive, workspace, refuse, providers)).unwrap()
    expect(imported!.name).toMatch(/^Review-\d+$/)
    const [template] = imported!.templates
    const id = template!.selectableAttachments![0]!.id
    // Only "a" is left of three references, under the id that it was given here.
    expect(template!.selectableAttachments).toEqual(refs(id))
    expect(id).not.toBe('a')
    // The waiting entry must follow to the same new id.
    expect(template!.turnstileEntries).toEqual([{ prompt: 'Go', partialSelectableAttachments: refs(id) }])
    expect(template).not.toHaveProperty('turnstileUserInputVariables')
    // The file of "sent" stayed behind, and that of "a" came once although two places refer to it.
    expect(storedFiles.size).toBe(1)
  })

  it('get neither variables nor files of the user without being asked for', async () => {
    const dynamic = { includeAllAttachments: true, folderIds: [] }
    // Has neither `version` nor `type`, so the defaults of the schemas are needed as well.
    const archive = packed({ presets: [{ name: 'Theirs', templates: [{ userPrompt: 'Use {VORN_KEY}', extras: { attachmentsStudioDynamicSelection: dynamic }, turnstileEntries: [{ prompt: 'x', partialAttachmentsStudioDynamicSelection: dynamic }] }] }] })
    const ask = vi.fn(refuse)
    // After the refusal the text stays, but a space behind the brace breaks the placeholder. The
    // dynamic selections are gone from the extras and from the entry.
    expect((await importSplitPresetsArchive(archive, workspace, ask, providers)).unwrap()[0]!.templates).toEqual([{ userPrompt: 'Use { VORN_KEY}', extras: {}, turnstileEntries: [{ prompt: 'x' }] }])
    // One question for the whole archive, which names the preset and the variable.
    expect(ask).toHaveBeenCalledExactlyOnceWith([expect.stringMatching(/Theirs.*KEY/)])
  })

  it('without files hold the presets alone', async () => {
    await save('Plain', [{ modelInfo }])
    const { archive } = (await exportSplitPresets(await stored(), workspace)).unwrap()
    const entries = unzipSync(new Uint8Array(await archive.arrayBuffer()))
    expect(Object.keys(entries)).toEqual(['vorn.split.presets/splitPresets.json'])
    // The key must be absent, not an empty list.
    expect(JSON.parse(new TextDecoder().decode(Object.values(entries)[0]))).not.toHaveProperty('attachments')
  })

  it.each([
    ['no archive', new Blob(['PK broken'])],
    ['something else', packed({ personas: [] })],
    ['a damaged template', packed({ version: 1, presets: [{ name: 'Good', type: 'conversationText', templates: [] }, { name: 'Bad', type: 'conversationText', templates: [{ selectableAttachments: 'x' }] }] })],
    ['one of a newer version', packed({ version: 2, presets: [{ name: 'New', type: 'conversationText', templates: [] }] })],
  ])('change nothing when they are %s', async (_, archive) => {
    // In the damaged archive the preset "Good" is valid, yet it must not be stored without its
    // neighbour. The one of version 2 has a valid shape, so the version alone is what refuses it.
    expect((await importSplitPresetsArchive(archive, workspace, refuse, providers)).isErr).toBe(true)
    expect(await stored()).toEqual([])
  })
})
