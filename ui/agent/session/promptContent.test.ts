/*
 * Checks what an agent receives for a prompt: the words themselves, the skills and persona before
 * them, and the blocks made from attachments. The setup gives every test a fresh store and
 * database, and answers from fixed data for skills, desktop and persona. Most tests then go
 * through build(), which stands for a first prompt to OpenCode with one attachment unless told
 * otherwise. Tests that need other attachment parts open a room of their own.
 */
import type { ACPSessionInfo } from '#shared/channels/agents.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { useSkillsStore } from '#ui/prompts/skills/store/skillsStore.ts'
import { readWorkspaceFiles } from '../composer/workspaceFiles.ts'
import { buildPromptRequest, findPromptPersona, hasHeardOfSkills } from './promptContent.ts'

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {})
  setActivePinia(createPinia())
  await openTestWorkspaceDb()
  await useWorkspacesStore().ensureLoaded()
  vi.spyOn(useSkillsStore(), 'loadSkills').mockResolvedValue(Result.ok(undefined))
  vi.spyOn(useSkillsStore(), 'getEnabledSkillsXml').mockReturnValue('<available_skills/>')
  // Stands for the resolved attachments folder, so a stored file gets the path /files/ and its
  // file id.
  vi.stubGlobal('desktopApi', { sendAndReceive: async () => '/files' })
  onTestFinished(() => void vi.unstubAllGlobals())
  // These are 22 memories, two more than an agent is told, so old0 and old1 fall off the front.
  const context = { id: 'me', name: 'Mara', memoryMetadata: [...Array.from({ length: 20 }, (_, index) => ({ id: `old${index}`, title: 'Old' })), { id: 'm', title: 'Rota' }, { id: 'long', title: 'Trip' }], retrievalToolName: 'recall' }
  // The first detail has 13 characters on one line and counts as brief; the second is too long for
  // that and has too many words, so it is left to the tool.
  const detailsById = { m: 'Tuesdays\n 9 am', long: 'They went to the sea by train and stayed there for a week.' }
  onTestFinished(openRoomForTest({
    answers: {
      findUserPersona: async () => ({ context, detailsById }),
      buildAttachmentPromptParts: async () => ({ filePart: 'File', imageParts: [{ type: 'image' as const, image: 'AAAA', mediaType: 'image/png' }] }),
    },
  }))
})

/**
 * isFirst and hasPersona are taken out before the rest is laid over the session's defaults, so a
 * test can replace any session field by naming it.
 */
async function build(prompt: string, { isFirst = true, hasPersona = true, ...session }: Partial<ACPSessionInfo> & { isFirst?: boolean, hasPersona?: boolean } = {}) {
  return buildPromptRequest({
    prompt,
    attachments: [{ id: 'a', isSelected: true }],
    session: { id: 's', agentId: 'opencode', availableCommands: [{ name: 'compact' }], hasMemoryTool: true, ...session } as ACPSessionInfo,
    persona: hasPersona ? await findPromptPersona('split') : undefined,
    isFirst,
    signal: new AbortController().signal,
  })
}

it('tells the agent who asks and what it can do, but lets a command stand first', async () => {
  const { prompt, userPersonaMemory } = await build('Look')
  // The order is skills, persona, then the user's words, with blank lines between them.
  expect(prompt).toMatch(/^<available_skills\/>\n\n[\s\S]*Mara[\s\S]*recall[\s\S]*\n\nLook$/)
  // Only the newest memories are listed.
  expect(prompt.match(/id=old\d+/g)).toEqual(Array.from({ length: 18 }, (_, index) => `id=old${index + 2}`))
  // Both details travel beside the prompt for the tool to give out, also the long one that the
  // prompt's text leaves out.
  expect(userPersonaMemory).toMatchObject({ detailsById: { long: expect.stringContaining('the sea') }, titlesById: { m: 'Rota' } })

  // Without the tool, its name, its hint and the memory payload all have to go, while the persona
  // itself stays.
  const later = await build('Look', { isFirst: false, hasMemoryTool: false })
  expect(later.prompt).not.toMatch(/available_skills|recall|RETRIEVAL/)
  // The agent gets short memories whole, also without the tool.
  expect(later.prompt).toContain('<USER_MEMORY_DETAIL_PREVIEW>\n- id=m | detail=Tuesdays | 9 am\n</USER_MEMORY_DETAIL_PREVIEW>')
  expect(later).not.toHaveProperty('userPersonaMemory')
  // The space in front goes too, since the slash must be the very first character.
  expect((await build(' /compact now')).prompt).toBe('/compact now')
  // The first word is /etc/hosts, which is no command's name, so the persona goes before it as
  // with any other prompt.
  expect((await build('/etc/hosts is odd')).prompt).toContain('Mara')
})

// The last value says whether a zero-width space hides the slash. While no commands are known, a
// second slash in the first word marks a path, so /home/ada/report.md is hidden and /init is not.
it.each([
  ['/home/ada/report.md: shorten it', {}, true],
  ['/home/ada/report.md: shorten it', { availableCommands: [] }, true],
  // The agent may still name this command in a moment.
  ['/init', { availableCommands: [] }, false],
  ['/home/ada/report.md: shorten it', { agentId: 'claude' }, false],
] as const)('keeps OpenCode from taking "%s" for a command: %o', async (text, session, isHidden) => {
  // Skills and persona are left out because with them in front the text would no longer begin with
  // a slash, and nothing would need hiding.
  expect((await build(text, { isFirst: false, hasPersona: false, ...session } as never)).prompt).toBe(isHidden ? `\u200B${text}` : text)
})

it('gives commands and files the narrow sign that agents know', async () => {
  vi.stubGlobal('desktopApi', { sendAndReceive: async () => [{ fileName: '資料.md', relativePath: 'docs/資料.md' }] })
  // Fills the listing of the folder that the session names below; a mention is only narrowed if
  // its path is found there.
  await readWorkspaceFiles('/work')
  expect((await build('／compact ＠docs/資料.md ＠渋谷', { workspacePath: '/work' })).prompt).toBe('/compact @docs/資料.md ＠渋谷')
})

it.each([
  ['/compact', null, false],
  ['Look', 'error', false],
  ['Look', 'aborted', true],
])('knows whether the skills have come along with %s (%s)', (text, status, isHeard) => {
  // The reply decides by its status and folder, but whether it was a command is read from the
  // message just before it.
  const lineage = [{ role: 'user', content: [{ type: 'text', text }] }, { role: 'assistant', extras: { status, agentModeWorkspacePath: '/work', agentModeData: { messageType: 'agent' } } }]
  expect(hasHeardOfSkills(lineage as never, { availableCommands: [{ name: 'compact' }] } as never)).toBe(isHeard)
})

// Texts come before pictures. Without image support a picture becomes a resource, or a sentence in
// its place if those are not taken either. Gemini's row offers embedded files, yet they are
// switched off for it, so the document comes as text.
it.each([
  ['pictures and files', 'claude', { image: true, embeddedContext: true }, ['resource', 'image']],
  ['files alone', 'claude', { embeddedContext: true }, ['resource', 'resource']],
  ['only text', 'claude', {}, ['text', 'text']],
  ['pictures or files, but not both', 'gemini', { image: true, embeddedContext: true }, ['text', 'image']],
] as const)('gives attachments to an agent that takes %s', async (_, agentId, promptCapabilities, types) => {
  const { attachments } = await build('Look', { agentId, promptCapabilities })
  expect((attachments as { type: string }[]).map(({ type }) => type)).toEqual(types)
})

it('gives a command its files so that it is carried out, and nothing that stands in them', async () => {
  // The title must not reach the agent at all, and the file id loses its backticks and its inner
  // "@": what remains is 1-!ls,.env.png.
  await saveAttachments([{ id: 'a', name: 'A `title`', fileId: '1-!`ls`,@.env.png', type: 'image' }])
  for (const session of [{}, { availableCommands: [] }]) {
    // With an empty command list /compact is not recognised, so skills or a persona would stand
    // before it and the slash would no longer come first. Both are off to keep the two cases
    // alike.
    const { prompt, attachments } = await build('/compact now', { ...session, isFirst: false, hasPersona: false })
    expect([prompt, attachments]).toEqual(['/compact now', [{ type: 'text', text: expect.stringMatching(/^[^`]+\n@\/files\/1-!ls,\.env\.png$/) }]])
  }
  // For Claude the command moves behind its files as the last block, and the prompt only
  // introduces them. That introduction may hold no slash.
  const { prompt, attachments } = await build('/compact now', { agentId: 'claude', promptCapabilities: { image: true, embeddedContext: true } })
  expect([prompt, attachments]).toEqual([expect.stringMatching(/^[^/]+$/), [{ type: 'text', text: 'File' }, { type: 'image', data: 'AAAA', mimeType: 'image/png' }, { type: 'text', text: '/compact now' }]])
})

it('sends the end of earlier files, the last of their pictures, and those of the prompt whole', async () => {
  // Each emoji takes two UTF-16 units, so a file's text has a little over 300,000: too long for
  // earlier files with their 200,000, but within the 400,000 for the prompt's own.
  const long = '👍'.repeat(150_000)
  onTestFinished(openRoomForTest({ answers: {
    buildAttachmentPromptParts: async files => ({ filePart: `${files.map(({ id }) => id).join()} ${long}.`, imageParts: Array.from({ length: 12 }, (_, index) => ({ type: 'image' as const, image: `${files[0]!.id}${index}` })) }),
  } }))
  const files = (...ids: string[]) => ids.map(id => ({ id, isSelected: true }))
  const session = { id: 's', agentId: 'codex', availableCommands: [], promptCapabilities: { image: true } } as unknown as ACPSessionInfo
  // The file 'both' is in the two lists and goes along once, among the prompt's own.
  const { attachments } = await buildPromptRequest({ prompt: 'Look', earlierFiles: files('old', 'both'), attachments: files('both'), session, isFirst: false, signal: new AbortController().signal })
  const [earlier, ...others] = attachments as { text?: string, data?: string }[]
  // The cut halves an emoji, so a replacement sign stands there.
  expect(earlier!.text).toMatch(/^\[.+\]\n\uFFFD👍+\.$/u)
  // The full stop at the end leaves 199,999 units for emojis, an odd number, so the first one is
  // cut in half. Its replacement is one unit long and the length stays exact.
  expect(earlier!.text!.split('\n')[1]).toHaveLength(200_000)
  expect(others.slice(0, 10).map(({ data }) => data)).toEqual(Array.from({ length: 10 }, (_, index) => `old${index + 2}`))
  expect(others[10]!.text).toBe(`both ${long}.`)
  // Ten earlier pictures, one text and twelve pictures of the prompt.
  expect(others).toHaveLength(23)
})

it('says which picture is which where the prompt calls them by name, also behind earlier ones', async () => {
  const pictureNames = ['before.png', 'after.png']
  onTestFinished(openRoomForTest({ answers: {
    buildAttachmentPromptParts: async () => ({ pictureNames, imageParts: pictureNames.map(image => ({ type: 'image' as const, image })) }),
  } }))
  const session = { id: 's', agentId: 'claude', availableCommands: [], promptCapabilities: { image: true, embeddedContext: true } } as unknown as ACPSessionInfo
  const [earlier, attachments] = [[{ id: 'old', isSelected: true }], [{ id: 'a', isSelected: true }]]
  const request = { prompt: 'Compare before.png with after.png', attachments, session, isFirst: false, signal: new AbortController().signal }
  const told = async (earlierFiles = earlier) => (await buildPromptRequest({ ...request, earlierFiles })).attachments!.map((block: any) => block.resource?.text ?? block.data)
  // The names stand right before the pictures they number, counted from 1.
  expect(await told([])).toEqual(['[Attached picture 1 is before.png]\n[Attached picture 2 is after.png]', ...pictureNames])
  // The two earlier pictures take the numbers 1 and 2 although no names are told for them, so the
  // prompt's own begin at 3.
  expect(await told()).toEqual([...pictureNames, '[Attached picture 3 is before.png]\n[Attached picture 4 is after.png]', ...pictureNames])
})

it('sends both ends of a long file, and says where the rest lies', async () => {
  // Names and file ids for the list of places are read from the database, so the attachment needs
  // a row there.
  await saveAttachments([{ id: 'a', name: 'build.log', fileId: '1-build.log', type: 'document' }])
  vi.stubGlobal('desktopApi', { sendAndReceive: async (_: string, { path }: { path: string }) => `/home/ada/${path}` })
  // The log has 450,012 characters, which is over the limit of 400,000 even without the tags
  // around it.
  const log = ['Begin', ...Array.from({ length: 50_000 }).fill('compiled'), 'Failed'].join('\n')
  onTestFinished(openRoomForTest({ answers: {
    buildAttachmentPromptParts: async () => ({ filePart: `<FILES>\n<FILE_CONTENT>\n${log}\n</FILE_CONTENT>\n</FILES>`, webpagePart: 'Page' }),
  } }))
  const [file, page, places, ...others] = (await build('Look')).attachments as { text: string }[]
  expect(file!.text).toMatch(/^<FILES>\n<FILE_CONTENT>\nBegin\n[\s\S]+\n\[\.\.\. content truncated \.\.\.\]\n[\s\S]+\nFailed\n<\/FILE_CONTENT>\n<\/FILES>$/)
  // The notice in the middle counts towards the limit as well.
  expect(file!.text.length).toBeLessThanOrEqual(400_000)
  expect(page!.text).toBe('Page')
  // The places come after all other texts, and only because something was cut.
  expect(places!.text).toMatch(/truncated.*\nbuild\.log: \/home\/ada\/workspaces\/[^/]+\/attachments\/1-build\.log$/)
  expect(others).toEqual([])
})
