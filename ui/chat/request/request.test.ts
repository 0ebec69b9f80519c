/*
 * Runs whole conversations through the request middlewares and compares the messages that come out
 * with what a model should get. `node` builds one message of a branch and `send` runs a branch
 * with a few changes to the context, so most cases read as branch in, messages out. Where files or
 * live results matter, a room opened for the test answers in place of the program and must be
 * closed again. The second group needs neither helper: it gives finished messages and a budget of
 * tokens straight to `truncateConversation`.
 */
import type { RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MiddlewareContext, ReplyContext } from './requestContext.ts'
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { saveConversationTextMessageKnowledgeStackChunks } from '#ui/data/conversations/messageSideRows.ts'
import { saveConversationTextMessageRTD } from '#ui/data/conversations/realTimeDataRows.ts'
import { effectiveMessageLimit } from './messagesCollector.ts'
import { runRequestMiddlewares } from './runRequestMiddlewares.ts'
import { withStickyPrompt } from './stickyPrompt.ts'
import { truncateConversation } from './truncateConversation.ts'

beforeEach(async () => {
  for (const level of ['debug', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  // Some cases save rows of chunks and live data, so a test database is opened before each.
  await openTestWorkspaceDb()
})

/**
 * The text doubles as the id, so a second node with the same text should be given an `id` of its
 * own. `changes` comes last and can replace any field, also the content.
 */
function node(role: string, text: string, changes: Partial<MessageNode> = {}) {
  return ({ id: text, role, content: [{ type: 'text', text }], children: [], extras: null, attachments: null, contextShieldInfo: null, visibility: null, ...changes }) as unknown as MessageNode
}

/**
 * By default the reply being written is an empty assistant node and no model is known. Keys of
 * `extraContext` replace these defaults whole, without a deep merge, so a case that names a
 * language model must also give `modelInfo`.
 */
async function send(lineageMessageNodes: MessageNode[], extraContext: Partial<ReplyContext> = {}, conversationLineage: MiddlewareContext['conversationLineage'] = []) {
  const reply = { streamingNode: node('assistant', ''), splitLanguageModelInfoMetadata: { languageModel: null, modelInfo: null } }
  const { messages } = await runRequestMiddlewares({ lineageMessageNodes, extraContext: { ...reply, ...extraContext } as ReplyContext, conversationLineage, messages: [], modelUsageSourceMetadata: { chatSplitId: 's', conversationId: 'c' }, signal: new AbortController().signal, report() {} })
  return messages
}

describe('what a model is sent', () => {
  it('is the conversation as it stands, without an empty system message', async () => {
    // With an empty `projectContext` the project step has no lines to add, and no blank system
    // message may be left over. The placeholder is filled from the variable NAME: '{VORN_NAME}?'
    // becomes 'Ada?'.
    expect(await send([node('user', 'Hi'), node('assistant', 'Yo'), node('user', '{VORN_NAME}?')], { projectContext: {}, combinedEnvVars: [{ key: 'NAME', value: 'Ada' }] })).toEqual([
      { role: 'user', content: 'Hi' },
      { role: 'assistant', content: [{ type: 'text', text: 'Yo' }] },
      { role: 'user', content: 'Ada?' },
    ])
  })

  it('begins after the last context shield, with its summary in the system prompt', async () => {
    const shielded = node('assistant', 'Old', { contextShieldInfo: { isEnabled: true, contextSummary: 'They spoke of birds.' } })
    // The shield sits on the reply 'Old', so this reply and the 'Hi' before it are not sent; only
    // the summary still speaks of them.
    const [system, ...rest] = await send([node('user', 'Hi'), shielded, node('user', 'Go on')], { promptContext: { existingSystemPromptText: 'Be brief.' } })
    expect(system!.content).toMatch(/^Be brief\.\n\nUse the following context summary[\s\S]+They spoke of birds\.$/)
    expect(rest).toEqual([{ role: 'user', content: 'Go on' }])
  })

  it('keeps each tool call with its result, and says of one that was cut off that it may have taken effect', async () => {
    const call = { type: 'tool-call' as const, toolCallId: 'a', toolName: 'search', input: { q: 1 } }
    // The first call has an output and the second has none, like a reply that was stopped while
    // its tool ran.
    const reply = node('assistant', 'x', { content: [{ type: 'text', text: 'Let me look' }, { ...call, output: { hits: 2 } }, { type: 'text', text: 'Two.' }, { ...call, toolCallId: 'b' }] })
    // One reply becomes several messages, because a tool's result has to follow its call in a
    // message of its own. The sixth is the closing line that `inTurns` puts between a tool's
    // result and the next prompt.
    expect(await send([node('user', 'Hi'), reply, node('user', 'More')])).toMatchObject([
      {},
      { role: 'assistant', content: [{ text: 'Let me look' }, { type: 'tool-call', toolCallId: 'a' }] },
      { role: 'tool', content: [{ type: 'tool-result', toolCallId: 'a', output: { type: 'json', value: { hits: 2 } } }] },
      { role: 'assistant', content: [{ text: 'Two.' }, { type: 'tool-call', toolCallId: 'b' }] },
      { role: 'tool', content: [{ type: 'tool-result', toolCallId: 'b', output: { type: 'error-text', value: expect.stringContaining('may have taken effect') } }] },
      { role: 'assistant', content: expect.stringContaining('ended') },
      { role: 'user', content: 'More' },
    ])
  })

  it('keeps texts apart between which a tool of the program was called', async () => {
    const text = (text: string) => ({ type: 'text' as const, text })
    // Two texts in direct succession mark the place of a call, so the second gets a blank line in
    // front. ' A lot.' follows reasoning and stays as it is, while the reasoning itself is not
    // sent.
    const reply = node('assistant', 'x', { content: [text('Let me look.'), text('It rains.'), { type: 'reasoning', text: 'Hm' }, text(' A lot.')] })
    expect(await send([node('user', 'Hi'), reply, node('user', 'More')])).toMatchObject([{}, { content: [text('Let me look.'), text('\n\nIt rains.'), text(' A lot.')] }, {}])
  })

  it('has no pictures as letters', async () => {
    // The same helper writes the long input and the expected text, so the two may differ only in
    // the picture's data.
    const picture = (data: string) => `![Cat](data:image/png;base64,${data})`
    expect(await send([node('user', 'Draw'), node('assistant', picture('a'.repeat(20_000))), node('user', 'More')])).toMatchObject([{}, { content: [{ text: picture('…') }] }, {}])
  })

  it('has no reasoning that led to nothing', async () => {
    // Nothing is left of a reply that holds only reasoning. The prompts around it then stand side
    // by side and are joined into one.
    const reply = node('assistant', 'x', { content: [{ type: 'reasoning', text: 'Well', providerOptions: { openai: { reasoningEncryptedContent: 'e' } } }] })
    expect(await send([node('user', 'Hi'), reply, node('user', 'More')])).toEqual([{ role: 'user', content: 'Hi\n\nMore' }])
  })

  it('keeps isolated replies to the persona that wrote them', async () => {
    const ada = node('assistant', 'As Ada', { visibility: 'isolatedContext', extras: { personaContext: { id: 'ada', name: 'Ada' } } })
    const bob = node('assistant', 'As Bob', { visibility: 'isolatedContext', extras: { personaContext: { id: 'bob', name: 'Bob' } } })
    // Has the same text as the first prompt, hence an id of its own.
    const question = node('user', 'Go', { id: 'hidden', extras: { hiddenFromCrewContext: true }, visibility: 'hidden' })
    // The request is made for Ada, so her isolated reply stays and Bob's is left out.
    const texts = await send([node('user', 'Go'), ada, bob, question], { crewContext: { crewId: 'c', personaId: 'ada', contextMode: 'independent' } })
    expect(JSON.stringify(texts)).toContain('As Ada')
    expect(JSON.stringify(texts)).not.toContain('As Bob')
  })

  it('keeps what one member of a crew was given from the others, but not what it has said', async () => {
    // The room is closed even if the case fails. Its answer turns the ids of live results into
    // text, so that they can be found again in what is sent.
    onTestFinished(openRoomForTest({ userMessageTexts: [async (_, signal, reply) => reply?.liveContextResultsIds?.join()] }))
    // This row holds only an error. The pattern below looks for its words too, and neither persona
    // may be told them.
    const { id: rtdId } = (await saveConversationTextMessageRTD([{ extras: { status: 'error', responseError: 'No credit' } }])).unwrap()[0]!
    const replyOf = async (name: string) => {
      // The first word names the stack and the last the persona that searched: 'common text for
      // Ada' is what Ada's search found in the common stack.
      const chunks = [name, 'common'].map(knowledgeStackId => ({ knowledgeStackId, chunkText: `${knowledgeStackId} text for ${name}` }))
      const [found] = (await saveConversationTextMessageKnowledgeStackChunks([{ knowledgeStackIds: [name, 'common'], searchQuery: 'Go', chunks }])).unwrap()
      const thought = { type: 'reasoning' as const, text: `${name} thinks`, providerOptions: { anthropic: { signature: 'seal' } } }
      return node('assistant', `${name} says`, {
        content: [thought, { type: 'text', text: `${name} says` }],
        knowledgeStackChunksId: found!.id,
        liveContextResultsIds: [`live for ${name}`],
        rtdId,
        extras: { personaContext: { id: name, name } },
      })
    }
    const lineage = [node('user', 'Go', { rtdId }), await replyOf('Ada'), await replyOf('Bob'), node('user', 'On')]
    // The escaped line breaks become spaces first; otherwise the n of an escape would be taken for
    // the first letter of the next word, as in 'nBob'.
    const toldTo = async (personaId: string, knowledgeStackIds: string[]) => JSON.stringify(await send(lineage, {
      crewContext: { crewId: 'c', personaId, contextMode: 'contextual' },
      knowledgeStacksContext: { knowledgeStacksInfo: { knowledgeStackIds }, modelInfo: { id: 'm', providerId: 'p' } },
    })).replaceAll('\\n', ' ').match(/\w+ text for \w+|live for \w+|\w+ thinks|\w+ says|No credit/g)
    // Bob gets both chunks of his own search, his live result and his reasoning. Of Ada he gets
    // her words alone.
    expect(await toldTo('Bob', ['Bob', 'common'])).toEqual(['Bob text for Bob', 'common text for Bob', 'live for Bob', 'Ada says', 'Bob thinks', 'Bob says'])
    // Cyd has not spoken yet and may read only the common stack. The common chunk comes once, from
    // Ada's search, and nobody's live results or reasoning come with it.
    expect(await toldTo('Cyd', ['common'])).toEqual(['common text for Ada', 'Ada says', 'Bob says'])
  })

  it('goes on with an isolated reply to its question, and leaves out blank texts', async () => {
    const question = node('user', 'Aside?', { visibility: 'isolatedContext' })
    const reply = node('assistant', 'x', { visibility: 'isolatedContext', content: [{ type: 'text', text: '\n\n' }, { type: 'text', text: 'Well' }] })
    // At the end of the branch the isolated pair is still going on, so its question is kept and
    // joined to 'Hi'. The text of two line breaks leaves no part behind.
    expect(await send([node('user', 'Hi'), question, reply])).toEqual([{ role: 'user', content: 'Hi\n\nAside?' }, { role: 'assistant', content: [{ type: 'text', text: 'Well' }] }])
    // Once another prompt follows, the isolated question and its reply both drop out, and 'Hi'
    // meets 'Next'.
    expect(await send([node('user', 'Hi'), question, reply, node('user', 'Next')])).toEqual([{ role: 'user', content: 'Hi\n\nNext' }])
  })

  it('begins with the user, keeps replies that no prompt leads to, and holds a persona to what was said before a context shield', async () => {
    const shielded = node('assistant', 'Old', { contextShieldInfo: { isEnabled: true, contextSummary: 'They spoke of birds.' } })
    // Mode 'replace' puts the persona's text in place of the system prompt, yet the summary still
    // has to follow it.
    const [system, ...rest] = await send([node('user', 'Hi'), shielded, node('assistant', 'Added'), node('assistant', 'Too'), node('user', 'Go on')], { promptContext: { systemPrompt: { text: 'You are Ada.', mode: 'replace' } } })
    expect(system!.content).toMatch(/^You are Ada\.[\s\S]+They spoke of birds\.$/)
    // `inTurns` puts this prompt before any reply that no user message or tool result precedes:
    // here before 'Added', which comes right after the system message, and before 'Too', which
    // comes right after 'Added'.
    const opening = { role: 'user', content: expect.stringContaining('goes on') }
    expect(rest).toEqual([opening, { role: 'assistant', content: [{ type: 'text', text: 'Added' }] }, opening, { role: 'assistant', content: [{ type: 'text', text: 'Too' }] }, { role: 'user', content: 'Go on' }])
  })

  it('tells of the projects above the conversation when the project says so', async () => {
    // The outer project comes first. It has no description, and the inner one supplies both the
    // name and the description that are told.
    const lineage = [{ name: 'Platform', description: null }, { name: 'Ingest', description: 'Events in' }]
    const [system] = await send([node('user', 'Hi')], { projectContext: { includeProjectContext: true } }, lineage)
    expect(system!.content).toMatch(/<PROJECT_NAME>Ingest<\/PROJECT_NAME>\n<PROJECT_DESCRIPTION>Events in<\/PROJECT_DESCRIPTION>\n<PROJECT_LINEAGE_NAMES>Platform>Ingest<\/PROJECT_LINEAGE_NAMES>/)
    // A length of one means that the prompt goes alone: with the flag off there are no project
    // lines and so no system message.
    expect(await send([node('user', 'Hi')], { projectContext: { includeProjectContext: false } }, lineage)).toHaveLength(1)
  })

  it('is limited to the latest messages', async () => {
    // Each pair is what the send asks for and what the model allows. Zero counts as no limit, so 0
    // and 4 give 4.
    expect([[6, 4], [0, 4], [undefined, undefined], [3, undefined]].map(([asked, model]) => effectiveMessageLimit(asked, model))).toEqual([4, 4, undefined, 3])
    // The prompts are a, c and e, the replies b and d.
    const lineage = ['a', 'b', 'c', 'd', 'e'].map((text, index) => node(index % 2 ? 'assistant' : 'user', text))
    expect(await send(lineage, { contextMessageWindowCount: 1 })).toEqual([{ role: 'user', content: 'e' }])
    // A pinned prompt asks without what was said before, also where a persona has a limit of its own.
    const pinned = withStickyPrompt('Rhyme.', 'Go')
    expect(await send([...lineage, node('user', pinned)], { contextMessageWindowCount: 3 })).toEqual([{ role: 'user', content: pinned }])
    // A reply that goes on takes its question along, beyond the limit.
    expect(await send(lineage.slice(0, 4), { contextMessageWindowCount: 1 })).toMatchObject([{ content: 'c' }, { role: 'assistant' }])
  })

  it('has each file once, also for a crew, and what was drawn last for a model that draws', async () => {
    let together: string[] | undefined
    const closeRoom = openRoomForTest({ answers: {
      async buildAttachmentPromptParts(files, path, signal, options) {
        // Overwritten by each call, so the check at the end of this case sees what the last call
        // was given.
        together = options?.together?.map(({ id }) => id)
        // Pictures come back as image parts and other requests as the ids in plain text, so the
        // messages show in which way a file was asked for.
        return options?.onlyPictures ? { imageParts: files.map(({ id }) => ({ type: 'image', image: id })) } : { filePart: files.map(({ id }) => id).join() }
      },
    } })
    const files = (...ids: string[]) => ({ attachments: ids.map(id => ({ id, isSelected: true })) })
    // Carries the same file as the question to all, but is hidden from the crew.
    const question = node('user', 'Bob?', { ...files('plan'), extras: { hiddenFromCrewContext: true } })
    const asked = (lineage: MessageNode[], context = {}) => send(lineage, { attachmentsContext: { attachmentsPath: '/files', mode: 'push' }, ...context })
    // The file stands with the first prompt that has it and is not repeated at the last one. Sent
    // without that first prompt, as in the next check, the hidden question brings the file itself.
    expect(await asked([node('user', 'All?', files('plan')), node('assistant', 'Ada'), question])).toMatchObject([{ content: 'plan\n\nAll?' }, {}, { content: 'Bob?' }])
    expect(await asked([question])).toMatchObject([{ content: 'plan\n\nBob?' }])

    const drawn = [node('user', 'A cat'), node('assistant', 'Here', files('cat')), node('user', 'With a hat')]
    const painter = { splitLanguageModelInfoMetadata: { languageModel: { metadata: { purpose: { image: true } } } as RegistryModel, modelInfo: null } }
    // The picture hangs on the reply but is sent inside the prompt that follows it, in front of
    // the words.
    expect((await asked(drawn, painter)).at(-1)).toEqual({ role: 'user', content: [{ type: 'image', image: 'cat' }, { type: 'text', text: 'With a hat' }] })
    expect((await asked(drawn)).at(-1)).toEqual({ role: 'user', content: 'With a hat' })

    const purposes = [{ image: true }, { vision: true }, {}]
    // The first reply has a picture and no words, so no assistant message is left of it and the
    // prompts on both sides of it are joined.
    const wordless = [node('user', 'A cat'), node('assistant', '', files('cat')), node('user', 'Its name?'), node('assistant', 'Tom'), node('user', 'Why?')]
    const told = await Promise.all(purposes.map(purpose =>
      asked(wordless, { splitLanguageModelInfoMetadata: { languageModel: { metadata: { purpose } } as RegistryModel, modelInfo: null } })))
    const shown = { role: 'user', content: [{ type: 'text', text: 'A cat' }, { type: 'image', image: 'cat' }, { type: 'text', text: 'Its name?' }] }
    // A model that draws and one that sees both get the picture between the two texts. The third,
    // with neither purpose, gets only the texts with a blank line between them.
    expect(told.map(([first]) => first)).toEqual([shown, shown, { role: 'user', content: 'A cat\n\nIts name?' }])
    // The picture has already gone with the earlier prompts and is not shown again beside the last
    // one.
    expect(told.map(messages => messages.at(-1))).toEqual(purposes.map(() => ({ role: 'user', content: 'Why?' })))

    await asked([node('user', 'This', files('plan')), node('assistant', 'Yes', files('cat')), node('user', 'And this', files('map'))])
    // Only the user's files are named here; 'cat' belongs to the reply and is missing.
    expect(together).toEqual(['plan', 'map'])
    closeRoom()
  })

  it('tells which of several pictures the prompt calls by its name', async () => {
    const closeRoom = openRoomForTest({ answers: {
      // Names and pictures come in the same order, which ties each name to its number.
      buildAttachmentPromptParts: async files => ({ imageParts: files.map(({ id }) => ({ type: 'image', image: id })), pictureNames: files.map(({ id }) => `${id}.jpg`) }),
    } })
    const files = (...ids: string[]) => ({ attachments: ids.map(id => ({ id, isSelected: true })) })
    const ask = async (prompt: string, before: MessageNode[] = []) => {
      const painter = { splitLanguageModelInfoMetadata: { languageModel: { metadata: { purpose: { image: true } } } as RegistryModel, modelInfo: null } }
      const messages = await send([...before, node('user', prompt, files('Board 2026', 'summer'))], { attachmentsContext: { attachmentsPath: '/files', mode: 'push' }, ...painter })
      // The words stand behind the pictures, so the last part of the last message is the text.
      return (messages.at(-1)!.content as { text: string }[]).at(-1)!.text
    }
    // Upper and lower case do not matter for the match, but the note spells the name as the file
    // does. 'summer' is not mentioned and gets no note.
    expect(await ask('At the top board 2026.jpg, below it the others')).toBe('[Attached picture 1 is Board 2026.jpg]\n\nAt the top board 2026.jpg, below it the others')
    expect(await ask('What is this?')).toBe('What is this?')
    // The name is found without its ending. It has number 3 because the earlier drawing 'cat'
    // comes first and 'Board 2026' second.
    expect(await ask('Now like Summer', [node('user', 'A cat'), node('assistant', 'Here', files('cat'))])).toBe('[Attached picture 3 is summer.jpg]\n\nNow like Summer')
    closeRoom()
  })

  it('has no system message for models that refuse one', async () => {
    // The model's id is read from the reply being written, so it is set on this node and not in
    // the metadata of the language model.
    const streamingNode = node('assistant', '', { modelInfo: { id: 'gemini-2.0-flash-exp', providerId: 'p' } })
    expect(await send([node('user', 'Hi')], { streamingNode, promptContext: { existingSystemPromptText: 'Be brief.' } })).toEqual([{ role: 'user', content: 'Hi' }])
  })
})

describe('a conversation too long for its model', () => {
  const long = (length: number) => 'x'.repeat(length)

  it('keeps the system message and cuts the only prompt in its middle', () => {
    // The system message fits into the budget and must come through whole; the prompt does not fit
    // and loses its middle, with a note at the gap.
    const { messages, truncatedTokenCount } = truncateConversation([{ role: 'system', content: long(288) }, { role: 'user', content: long(10_000) }], { strategy: 'truncate-middle', maxTokensToKeep: 1228 })
    expect(messages[0]!.content).toBe(long(288))
    expect(messages[1]!.content).toMatch(/^x+\n\n\[\.\.\. content truncated \.\.\.\]\n\nx+$/)
    expect(truncatedTokenCount).toBeLessThanOrEqual(1228)
  })

  it('cuts a prompt with a picture down to its text beside a long system message', () => {
    // Picture, text and system message are each far beyond the budget on their own.
    const prompt = { role: 'user' as const, content: [{ type: 'image' as const, image: long(9000) }, { type: 'text' as const, text: long(9000) }] }
    const { messages } = truncateConversation([{ role: 'system', content: long(9000) }, prompt], { strategy: 'truncate-middle', maxTokensToKeep: 1000 })
    // The budget is split 300 to 700 at about 3 characters a token, which gives some 900 and 2100
    // characters, each within 50. A content that was still a list of parts would have a length of
    // 1 or 2, so this also shows that the picture is gone.
    expect(messages.map(({ content }) => content.length)).toEqual([expect.closeTo(300 * 3, -2), expect.closeTo(700 * 3, -2)])
  })

  it.each(['truncate-middle', 'truncate-old'] as const)('%s keeps the latest messages within the budget', (strategy) => {
    // Each message has 292 or 293 characters, close to 100 tokens at 3 characters a token, so
    // about ten of the forty can fit.
    const messages = Array.from({ length: 40 }, (_, index) => ({ role: index % 2 ? 'assistant' as const : 'user' as const, content: `${index} ${long(290)}` }))
    const result = truncateConversation(messages, { strategy, maxTokensToKeep: 1000 })
    // Compares by identity: the last message has to be the same object, not a shortened copy.
    expect(result.messages.at(-1)).toBe(messages.at(-1))
    expect(result.messages.length).toBeGreaterThan(5)
    expect(result.truncatedTokenCount).toBeLessThanOrEqual(1000)
    // Cutting in the middle also keeps the very first message, while dropping the old ones leaves
    // a list that begins in the thirties.
    expect(result.messages[0]!.content).toMatch(strategy === 'truncate-middle' ? /^0 / : /^3\d /)
  })

  it('loses a tool\'s result together with its call', () => {
    // The call is too large for the budget of 200, while its short result would fit by itself.
    // Model servers refuse a result whose call is missing, so both have to go, and only 'Go on' is
    // left.
    const call = { role: 'assistant' as const, content: [{ type: 'tool-call' as const, toolCallId: 'a', toolName: 't', input: long(3000) }] }
    const result = { role: 'tool' as const, content: [{ type: 'tool-result' as const, toolCallId: 'a', toolName: 't', output: { type: 'text' as const, value: 'short' } }] }
    const question = { role: 'user' as const, content: long(3000) }
    expect(truncateConversation([question, call, result, { role: 'user', content: 'Go on' }], { strategy: 'truncate-old', maxTokensToKeep: 200 }).messages).toEqual([{ role: 'user', content: 'Go on' }])
  })
})
