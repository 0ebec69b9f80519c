import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import { existsSync } from 'node:fs'
import { cp, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { onTestFinished } from 'vitest'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { makeHome, startProgram } from './startProgram.ts'

export interface StoredMessage { id: string, parent?: string, text: string, extras?: MessageExtras }

/** Writes what a person has collected over time: much faster than clicking it together. */
export interface WorkspaceWriter {
  addProvider: (endpoint: string, models: string[], /** For a second provider, of another vendor. */ vendorId?: string) => void
  /** Each tool by its name, with the program or address of its server. */
  addToolset: (name: string, tools: Record<string, object>) => void
  /** The stack counts as composed, but its chunks are not written: they lie in a store of their own. */
  addKnowledgeStack: (stack: { id: string, title: string, chunks: number, querySettings?: object, embeddingModel?: string, files?: object[], notes?: object[], /** Without the mark "ks2", the stack is from an older version. */ extras?: object }) => void
  /** The persona's name is also its id. Without a model of its own, it answers with the chat's. */
  addPersona: (persona: { name: string, text: string, model?: string }) => void
  addPrompt: (title: string, text: string) => void
  /** A crew names its personas in the order of their turns. */
  addCrew: (crew: { name: string, members: string[], responseMode?: 'manual' }) => void
  /** What a call to a model of the provider took. */
  addUsage: (call: { model: string, createdAt: string, promptTokens: number, completionTokens: number, cost: number, seconds: number }) => void
  /** The conversation lies in the project "Talks". Its chats stand side by side; prompts and replies take turns. */
  addConversation: (conversation: { id: string, title: string, model: string, archivedAt?: string, chats: Record<string, StoredMessage[]> }) => void
}

const PROVIDER = 'provider'

const purposeOf = (modelId: string) => modelId.includes('embed') ? { embedding: true } : modelId.endsWith('-video') ? { video: true } : modelId.includes('image') ? { image: true } : { text: true, streaming: true }

function writerFor(db: DatabaseSync): WorkspaceWriter {
  const conversation = db.prepare('INSERT INTO conversationTexts (id, title, projectId, chatSplitsOrder, archivedAt) VALUES (?, ?, ?, ?, ?)')
  const chat = db.prepare('INSERT INTO conversationTextChatSplits (id, conversationId, modelInfo, extras) VALUES (?, ?, ?, ?)')
  const message = db.prepare('INSERT INTO conversationTextMessages (id, chatSplitId, branchParentId, role, content, extras) VALUES (?, ?, ?, ?, ?, ?)')
  const usage = db.prepare('INSERT INTO insightsLanguageModelUsage (id, providerId, modelId, providerType, promptTokens, completionTokens, totalTokens, totalCostInUSD, timeToFirstResponseInSec, totalTimeInSec, tokensPerSec, createdAt) VALUES (hex(randomblob(16)), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)')
  db.prepare('INSERT INTO conversationTextProjects (id, name, isExpanded) VALUES (?, ?, 1)').run('talks', 'Talks')
  return {
    addProvider(endpoint, models, vendorId) {
      db.prepare('INSERT INTO languageModelsProviders (id, name, providerId, credentials, models, extras) VALUES (?, ?, ?, ?, ?, ?)').run(
        vendorId ?? PROVIDER,
        vendorId ?? 'Stand-in',
        vendorId ?? 'openaiCompatible',
        JSON.stringify({ apiKey: 'key' }),
        JSON.stringify(models.map(id => ({ id, label: id, purpose: purposeOf(id) }))),
        JSON.stringify({ inferenceEndpoint: endpoint }),
      )
    },
    addToolset(name, tools) {
      db.prepare('INSERT INTO toolsets (id, name) VALUES (?, ?)').run(name, name)
      for (const [toolId, config] of Object.entries(tools)) {
        db.prepare('INSERT INTO tools (id, toolId, name, config) VALUES (?, ?, ?, ?)').run(toolId, toolId, toolId, JSON.stringify(config))
        db.prepare('INSERT INTO toolsToToolsets (id, toolId, toolsetId) VALUES (?, ?, ?)').run(`${name}-${toolId}`, toolId, name)
      }
    },
    addKnowledgeStack({ id, title, chunks, querySettings = {}, embeddingModel = 'e', files = [], notes = [], extras = { ks2: {} } }) {
      db.prepare('INSERT INTO knowledgeStacks (id, title, status, composeSettings, querySettings, vectorInfo, files, notes, extras) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)').run(
        id,
        title,
        'completed',
        JSON.stringify({ embeddingModel: { id: embeddingModel, providerId: PROVIDER } }),
        JSON.stringify(querySettings),
        JSON.stringify({ source: 'sqlite-vec', path: '', totalChunks: chunks }),
        JSON.stringify(files),
        JSON.stringify(notes),
        JSON.stringify(extras),
      )
    },
    addPersona({ name, text, model }) {
      const modelInfo = model ? JSON.stringify({ id: model, providerId: PROVIDER }) : null
      db.prepare('INSERT INTO personas (id, name, systemPrompt, partialModelInfo) VALUES (?, ?, ?, ?)').run(name, name, JSON.stringify({ text }), modelInfo)
    },
    addPrompt(title, text) {
      db.prepare('INSERT INTO promptsLibraryPrompts (id, title, text) VALUES (?, ?, ?)').run(title, title, text)
    },
    addCrew({ name, members, responseMode = 'auto' }) {
      db.prepare('INSERT INTO crews (id, name, responseMode, contextMode) VALUES (?, ?, ?, ?)').run(name, name, responseMode, 'contextual')
      members.forEach((member, rank) => db.prepare('INSERT INTO crewPersonas (id, crewId, personaId, stackRank) VALUES (?, ?, ?, ?)').run(`${name}-${member}`, name, member, rank))
    },
    addUsage({ model, createdAt, promptTokens, completionTokens, cost, seconds }) {
      usage.run(PROVIDER, model, 'openaiCompatible', promptTokens, completionTokens, promptTokens + completionTokens, cost, seconds / 4, seconds, completionTokens / seconds, createdAt)
    },
    addConversation({ id, title, model, archivedAt = null, chats }) {
      conversation.run(id, title, 'talks', JSON.stringify(Object.keys(chats)), archivedAt)
      for (const [chatId, messages] of Object.entries(chats)) {
        chat.run(chatId, id, JSON.stringify({ id: model, providerId: PROVIDER }), JSON.stringify({ syncState: false }))
        const roles = new Map<string, string>()
        for (const { id, parent, text, extras = null } of messages) {
          const role = parent && roles.get(parent) === 'user' ? 'assistant' : 'user'
          roles.set(id, role)
          message.run(id, chatId, parent ?? null, role, JSON.stringify([{ type: 'text', text }]), extras && JSON.stringify(extras))
        }
      }
    },
  }
}

/** Lets the program make its files. Answers its folder. */
async function startOnce(home: string): Promise<string> {
  const { page, quit } = await startProgram({ home })
  await page.waitForSelector('aside')
  const { appData } = await page.evaluate(() => desktopApi!.get('getWhoAmI'))
  await quit()
  return appData.dataPath!
}

/** A home after the first start. The first test that asks makes it for all others of the run. */
async function findStartedHome(folder: string): Promise<{ home: string, dataFolder: string }> {
  const ready = join(folder, 'started')
  const making = join(folder, 'starting')
  while (!existsSync(ready)) {
    const isOurs = await mkdir(making).then(() => true, () => false)
    if (!isOurs) {
      await wait(200)
      continue
    }
    // The other test has ended since this one looked.
    if (existsSync(ready)) {
      await rm(making, { recursive: true, force: true })
      break
    }
    try {
      const home = join(making, 'home')
      await mkdir(home)
      await writeFile(join(making, 'dataFolder'), relative(home, await startOnce(home)))
      await rename(making, ready)
    }
    catch (error) {
      // Lets the next test try the first start again.
      await rm(making, { recursive: true, force: true })
      throw error
    }
  }
  return { home: join(ready, 'home'), dataFolder: await readFile(join(ready, 'dataFolder'), 'utf8') }
}

/** Puts the files of a first start into a new home, and fills them. Answers where the workspace's database is. */
export async function fillWorkspace(home: string, write: (writer: WorkspaceWriter) => void): Promise<string> {
  const folder = process.env.TEST_FOLDER
  const started = folder ? await findStartedHome(folder) : undefined
  if (started)
    await cp(started.home, home, { recursive: true })
  const dataPath = started ? join(home, started.dataFolder) : await startOnce(home)
  const path = join(dataPath, 'data', 'workspaces', 'default', 'vorn.cloud.db')
  const db = new DatabaseSync(path)
  db.exec('BEGIN')
  write(writerFor(db))
  db.exec('COMMIT')
  db.close()
  return path
}

interface OpeningOptions {
  /** The path of the page that is shown first. */
  path?: string
  env?: Record<string, string>
}

/** The program with a workspace that holds what the test needs, and a stand-in for a provider. All of it ends with the test. */
export async function openWorkspace(write: (writer: WorkspaceWriter, endpoint: string) => void, { path, env }: OpeningOptions = {}) {
  const provider = await startOpenAICompatible()
  onTestFinished(() => provider.stop())
  const { home, remove } = await makeHome()
  onTestFinished(remove)
  await fillWorkspace(home, writer => write(writer, `${provider.address}/v1`))
  const program = await startProgram({ home, env })
  onTestFinished(program.quit)
  const open = (path: string) => program.page.goto(new URL(path, program.page.url()).href)
  if (path)
    await open(path)
  return { ...program, home, provider, open }
}
