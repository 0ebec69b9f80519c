import type { AttachmentRow } from '#ui/data/schema/schema.ts'
import type { GenerateTextOnceRequest } from '#ui/models/oneShot/generateTextOnce.ts'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { storedFiles } from '#test/testWorkspaceFiles.ts'
import { stopAllJobs } from '#ui/core/background/jobs.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { fetchAttachmentsByIds, saveAttachments, updateAttachmentMetadata } from '#ui/data/attachments/attachments.ts'
import { deleteAttachments } from '#ui/data/attachments/deleteAttachments.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { processAttachmentMetadataBatch, queueNewAttachments } from './attachmentMetadata.ts'
import { deriveDocumentMetadata, deriveYouTubeMetadata, mergeModelAndDerivedMetadata } from './derivedMetadata.ts'
import { buildDocumentExcerpt } from './describeAttachment.ts'
import { isBeingDescribed, leaveUndescribed } from './describeInTurn.ts'
import { parseModelMetadataAnswer } from './modelAnswer.ts'

vi.mock('#ui/data/files/workspaceFiles.ts', async () => (await import('#test/testWorkspaceFiles.ts')).workspaceFiles)
const tasks = new Set<string>()
/** Tasks whose model is not there. */
const gone = new Set<string>()
vi.mock('#ui/models/squad/modelSquadStore.ts', () => ({ useModelSquadStore: () => ({ findModelSquadAssignmentWithValidation: async (task: string) => ({ assignment: tasks.has(task) ? { modelInfo: { id: 'm', providerId: 'p' } } : undefined, hadInvalidAssignment: gone.has(task) }) }) }))
const purpose = { vision: true, thinking: false }
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({ useLanguageModelsRegistryStore: () => ({ loadLanguageModels: async () => {}, ensureInferenceProvidersReady: async () => {}, findModelAndProvider: () => ({ model: { metadata: { purpose } } }) }) }))
let answer: (request: GenerateTextOnceRequest) => Promise<string>
vi.mock('#ui/models/oneShot/generateTextOnce.ts', () => ({ generateTextOnce: (request: GenerateTextOnceRequest) => answer(request) }))

const SENTENCE = 'Grey parrots live in the forests of Africa and eat seeds. '
const good = JSON.stringify({ shortDescription: 'How the grey parrots of Africa live and what they eat', longDescription: SENTENCE.repeat(4).trim(), tags: ['Parrots', 'Africa'] })

async function add(id: string, row: Partial<AttachmentRow> = {}, content: BlobPart = SENTENCE.repeat(3)): Promise<AttachmentRow> {
  storedFiles.set(`workspaces/default/attachments/${id}`, new File([content], id))
  return (await saveAttachments([{ id, type: 'document', name: id, fileId: id, ...row }])).unwrap()[0]!
}
const find = async (id: string) => (await fetchAttachmentsByIds([id])).unwrap()[0]!

beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  storedFiles.clear()
  tasks.clear()
  gone.clear()
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
})

describe('attachments are described by a model', () => {
  it('one after the other; a failure is noted and stops no other, nor does one that was deleted', async () => {
    tasks.add('attachmentsDocumentMetadataProcessing')
    const deleted = await add('deleted')
    await deleteAttachments([deleted], 'default')
    const rows = [await add('text'), await add('scan', {}, '12 34'), await add('picture', { type: 'image', metadata: { type: 'image/png' } }, Uint8Array.from([0x89, 0x50, 0x4E, 0x47, 0x0D, 0x0A, 0x1A, 0x0A]))]
    const asked: GenerateTextOnceRequest[] = []
    answer = async (request) => {
      asked.push(request)
      return request.userImageDataUrls ? '{"shortDescription":"A cat","longDescription":"A cat on a sofa.","tags":["cat"]}' : good
    }
    expect(await processAttachmentMetadataBatch([deleted, ...rows])).toEqual({ processedCount: 1, failedCount: 2, skippedCount: 1, started: true, aborted: false })
    expect(await find('text')).toMatchObject({ processingStatus: 'processed', shortDescription: 'How the grey parrots of Africa live and what they eat', tags: expect.arrayContaining(['parrots', 'africa']) })
    expect((await find('scan')).extras?.processingErrorMessage).toMatch(/^No readable text/)
    expect((await find('picture')).extras?.processingErrorMessage).toMatch(/^Vision analysis did not return/)
    expect(asked[1]).toMatchObject({ systemPrompt: 'Return strict JSON only.', temperature: 0.2, maxOutputTokens: 800, userImageDataUrls: ['data:image/png;base64,iVBORw0KGgo='] })
  })

  it('which may think as long as it wants', async () => {
    tasks.add('attachmentsDocumentMetadataProcessing')
    Object.assign(purpose, { thinking: true })
    onTestFinished(() => void Object.assign(purpose, { thinking: false }))
    let limit: number | undefined = 0
    answer = async ({ maxOutputTokens }) => {
      limit = maxOutputTokens
      return good
    }
    expect(await processAttachmentMetadataBatch([await add('a')])).toMatchObject({ processedCount: 1 })
    expect(limit).toBeUndefined()
  })

  it('which waits while the workspace is locked', async () => {
    tasks.add('attachmentsDocumentMetadataProcessing')
    const lock = useWorkspaceLockStore()
    await Result.orThrow(lock.configure('secret'))
    let asked = 0
    answer = async () => {
      if (asked++ === 0)
        await Result.orThrow(lock.lock())
      return good
    }
    const running = processAttachmentMetadataBatch([await add('first'), await add('second')])
    await vi.waitFor(async () => expect(await find('first')).toMatchObject({ processingStatus: 'processed' }))
    expect(asked).toBe(1)
    await lock.unlock('secret')
    expect(await running).toMatchObject({ processedCount: 2 })
  })

  it('which leaves alone what somebody writes meanwhile', async () => {
    tasks.add('attachmentsDocumentMetadataProcessing')
    const ids = ['a', 'next', 'queued']
    answer = async () => {
      // The user describes all three while the first one is with the model.
      for (const attachmentId of ids.splice(0))
        await updateAttachmentMetadata({ attachmentId, shortDescription: 'My own words' })
      return good
    }
    const [first, next, queued] = [await add('a'), await add('next'), await add('queued')]
    const running = processAttachmentMetadataBatch([first, next])
    await queueNewAttachments([queued])
    await running
    for (const id of ['a', 'next', 'queued'])
      await vi.waitFor(async () => expect(await find(id)).toMatchObject({ processingStatus: 'processed', shortDescription: 'My own words', longDescription: SENTENCE.repeat(4).trim() }))
  })

  it('and says how many of the new ones it could not describe', async () => {
    const toast = vi.spyOn(useAppToast(), 'add')
    tasks.add('attachmentsDocumentMetadataProcessing')
    answer = async ({ userMessage }) => userMessage.includes('odd') ? Promise.reject(new Error('busy')) : good
    await queueNewAttachments([await add('odd elsewhere')])
    expect(toast).not.toHaveBeenCalled()
    const added = [await add('odd'), await add('good')]
    await Promise.all(added.map(row => queueNewAttachments([row], { tellsFailures: true })))
    await vi.waitFor(() => expect(toast.mock.calls).toMatchObject([[{ severity: 'warn', detail: 'Processed 1 item. 1 failed.' }]]))
  })

  it('but by none that was chosen for others, when their own is away', async () => {
    gone.add('attachmentsDocumentMetadataProcessing')
    tasks.add('attachmentsImageMetadataProcessing')
    expect(await processAttachmentMetadataBatch([await add('contract')])).toMatchObject({ processedCount: 0, skippedCount: 1 })
  })

  it('as long as the user does not stop it: then they are as before', async () => {
    tasks.add('attachmentsDocumentMetadataProcessing')
    answer = ({ abortSignal }) => new Promise((_, reject) => abortSignal!.addEventListener('abort', () => reject(abortSignal!.reason)))
    const running = processAttachmentMetadataBatch([await add('a'), await add('b')])
    await vi.waitFor(async () => expect((await find('a')).processingStatus).toBe('processing'))
    await stopAllJobs()
    expect(await running).toMatchObject({ skippedCount: 2, processedCount: 0 })
    expect(await find('a')).toMatchObject({ processingStatus: 'notProcessed', extras: null })
  })

  it('while single ones are left out, and one on which the model hangs waits until the others are done', async () => {
    vi.useFakeTimers({ toFake: ['performance'] })
    onTestFinished(() => void vi.useRealTimers())
    const patience = vi.spyOn(AbortSignal, 'timeout')
    tasks.add('attachmentsDocumentMetadataProcessing')
    const asked: string[] = []
    answer = ({ userMessage, abortSignal }) => {
      const [name] = /(?<=Attachment Name: )\w+/.exec(userMessage)!
      asked.push(name)
      vi.advanceTimersByTime(10)
      return name === 'unwanted' || (name === 'hangs' && asked.indexOf('hangs') === asked.length - 1)
        ? new Promise((_, reject) => abortSignal!.addEventListener('abort', () => reject(abortSignal!.reason)))
        : Promise.resolve(good)
    }
    const names = ['quick', 'hangs', 'unwanted', 'last']
    const over = new AbortController()
    patience.mockReturnValueOnce(over.signal)
    const running = processAttachmentMetadataBatch(await Promise.all(names.map(name => add(name))))
    await vi.waitFor(() => expect(asked).toContain('hangs'))
    over.abort()
    await vi.waitFor(() => expect(asked).toContain('unwanted'))
    leaveUndescribed('unwanted')
    expect(await running).toMatchObject({ processedCount: 3, skippedCount: 1 })
    expect(asked).toEqual(['quick', 'hangs', 'unwanted', 'last', 'hangs'])
    expect((await find('unwanted')).processingStatus).toBe('notProcessed')
    expect(names.some(isBeingDescribed)).toBe(false)
    patience.mockRestore()
  })

  it('or left alone where no model is set, unless the caller insists', async () => {
    const row = await add('a')
    expect(await processAttachmentMetadataBatch([row])).toMatchObject({ skippedCount: 1, aborted: false })
    const onMissingModel = vi.fn()
    expect(await processAttachmentMetadataBatch([row], { onMissingModel, requireAllModels: true })).toMatchObject({ aborted: true })
    expect(onMissingModel).toHaveBeenCalledWith(row, 'attachmentsDocumentMetadataProcessing')
  })
})

describe('what a model answers', () => {
  const inner = { shortDescription: 'Short one', longDescription: 'Long one', tags: ['a'] }
  it.each([
    ['in a code fence', `Sure:\n\`\`\`json\n${JSON.stringify(inner)}\n\`\`\``, inner],
    ['as a text within itself', JSON.stringify({ shortDescription: JSON.stringify(inner), longDescription: '', tags: [] }), inner],
    ['cut off', '{"shortDescription": "Short one", "longDescription": "Long one", "tags": ["a", "b', { ...inner, tags: ['a'] }],
    ['without JSON', 'A picture of a cat. It sleeps.', { shortDescription: 'A picture of a cat.', longDescription: 'A picture of a cat. It sleeps.', tags: [] }],
    ['nothing', '', { shortDescription: 'Attachment: a.txt', longDescription: 'Attachment: a.txt', tags: [] }],
  ])('%s', (_, responseText, expected) => {
    expect(parseModelMetadataAnswer({ responseText, fallbackName: 'a.txt' })).toEqual(expected)
  })

  it('gives way to the text itself where it is too thin', () => {
    const rawContent = 'The harvest report covers wheat prices in spring. Wheat prices rose by a third since the dry winter. Farmers expect better weather in summer.'
    const derivedMetadata = deriveDocumentMetadata({ attachmentName: 'r.txt', rawContent })!
    expect(derivedMetadata.tags[0]).toBe('wheat prices')
    const merge = (modelMetadata: Parameters<typeof mergeModelAndDerivedMetadata>[0]['modelMetadata']) => mergeModelAndDerivedMetadata({ attachment: { name: 'r.txt' }, modelMetadata, derivedMetadata })
    expect(merge({ shortDescription: 'r.txt', longDescription: 'r.txt', tags: ['document'] }).shortDescription).toBe(derivedMetadata.shortDescription)
    const sound = JSON.parse(good) as Parameters<typeof merge>[0]
    const japanese = { shortDescription: '京都の旅館との宿泊契約書です。', longDescription: '京都の旅館との宿泊契約書です。料金と取り消しの条件、支払いの期限、食事の内容、そして宿泊する人の名前と人数が書かれています。最後のページには双方の署名と日付があります。', tags: ['契約', '旅館'] }
    for (const answered of [sound, japanese])
      expect(merge(answered).longDescription).toBe(answered.longDescription)
  })
})

it('describes a video by its facts, and sends beginning, middle and end of a long text', () => {
  const attachment = { type: 'youTubeLink' as const, name: 'Talk', metadata: { title: 'Talk', channel: { name: 'Ann' }, durationInSeconds: 150 } }
  expect(deriveYouTubeMetadata({ attachment, rawContent: 'Title: Talk\n----------\n-' })?.longDescription).toMatch(/^This YouTube video by Ann \(3 minutes\)\./)
  const derivedMetadata = deriveYouTubeMetadata({ attachment, rawContent: 'Title: Talk\n----------\n- The ferry to the island was late again, because of the storm in the harbour.' })!
  const modelMetadata = { shortDescription: 'A YouTube video about an unnamed topic', longDescription: `This is a YouTube attachment named "Talk". ${'Nothing more is known about what is said in it. '.repeat(3)}`, tags: ['talks', 'speech'] }
  expect(mergeModelAndDerivedMetadata({ attachment, modelMetadata, derivedMetadata }).longDescription).toContain('The ferry')
  expect(buildDocumentExcerpt({ rawContent: 'a'.repeat(100), maxChars: 100 })).toBe('a'.repeat(100))
  expect(buildDocumentExcerpt({ rawContent: `${'a'.repeat(60)}${'b'.repeat(61)}${'c'.repeat(60)}`, maxChars: 100 })).toBe(`[Document excerpt: beginning]\n${'a'.repeat(45)}\n\n[Document excerpt: middle]\n${'b'.repeat(20)}\n\n[Document excerpt: ending]\n${'c'.repeat(35)}`)
})
