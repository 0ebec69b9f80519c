/*
 * Copies the old chat sessions into the open workspace, one conversation at a time. The folders
 * become projects first, because a session needs its project before it can be turned into a
 * bundle. For each session the chats and then their messages are read, converted by
 * toConversationBundle and written with a single call. A session that cannot be brought over is
 * noted as a failure and the loop goes on, while an abort ends the loop and keeps what was
 * written. The loop and its inner function share taken and lastId, which feed the outcome.
 */
import type { ConversationTextProjectRow } from '#ui/data/schema/schema.ts'
import type { MigrationContext, MigrationFailure, MigrationOutcome } from './migrationStatus.ts'
import type { OldDatabase, OldRow } from './oldDatabase.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatDate, formatNotes, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { announceAttachments } from '#ui/data/attachments/attachmentsChanged.ts'
import { announceConversation } from '#ui/data/conversations/conversationTexts.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { writeConversationBundle } from '#ui/data/exchange/conversationBundle.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { toDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { createOldAttachments, ensureMigratedAttachmentsFolder } from './oldAttachments.ts'
import { toConversationBundle } from './oldConversation.ts'
import { dateOf, recordOf, textOf } from './oldValues.ts'

/** These conversations are old: without this, the next start would archive them all. */
const extras = { ignoreAutoArchive: true }

/** The folders as projects under a new one, which also takes what lies in no folder. Answers the project of each. */
async function makeProjects(database: OldDatabase) {
  const projects = useConversationTextProjectsStore()
  await projects.ensureLoaded()
  const root = (await projects.saveConversationTextProject({ name: `Migrated Projects - ${Date.now()}`, description: 'Migrated from legacy database', extras }))
    .unwrap()
  const byFolder = new Map<string, ConversationTextProjectRow>()
  const folders = database.has('folders') ? await database.select('folders') : []
  // A folder without a readable date counts as age 0 and is therefore made before the dated ones.
  const ageOf = (folder: OldRow<'folders'>) => dateOf(folder.created_at)?.getTime() ?? 0
  // The newest folder is made last, to be on top.
  for (const folder of folders.sort((a, b) => ageOf(a) - ageOf(b))) {
    const prompt = textOf(recordOf(recordOf(folder.extras).model_options).system_prompt)
    const project = (await projects.saveConversationTextProject({
      id: generateId(),
      name: textOf(folder.title),
      projectParentId: root.id,
      extras,
      isExpanded: false,
      systemPrompt: prompt ? { text: prompt, mode: 'replace' } : null,
      createdAt: toDatabaseTimestamp(dateOf(folder.created_at) ?? new Date()),
    })).unwrap()
    byFolder.set(textOf(folder.id), project)
  }
  // A folder id that matches none of the projects made above falls back to the root project.
  return (folderId: unknown) => byFolder.get(textOf(folderId)) ?? root
}

function nameOf(session: OldRow<'sessions'>): string {
  const text = t('conversation.untitled')
  const date = dateOf(session.created_at)
  return textOf(session.title).trim() || (date ? t('noted', { text, note: formatDate(date) }) : text)
}

/** Each conversation comes whole or not at all, so a run can end after any of them. */
export async function migrateConversations({ database, signal, report }: MigrationContext): Promise<MigrationOutcome> {
  const db = getWorkspaceDb()
  const { insertConversationTextInProjectTree, revealConversationNode } = useConversationTextProjectsStore()
  const projectOf = await makeProjects(database)
  await ensureMigratedAttachmentsFolder()
  // One instance serves the whole run: it remembers the files it has seen, so a file named in two
  // conversations gets one attachment row.
  const attachmentsOf = createOldAttachments()
  const sessions = await database.select('sessions')
  const failures: MigrationFailure[] = []
  let taken = 0
  let lastId: string | undefined

  // Answers why a session was not taken, or undefined once it is written. Errors are left to the
  // loop, which turns them into a reason.
  async function bring(session: OldRow<'sessions'>, project: ConversationTextProjectRow): Promise<string | undefined> {
    const chats = await database.select('chats', 'WHERE chat_session_id = ?', session.id)
    if (chats.length === 0)
      return t('settings.dataMigrate.failures.chat')
    // The chat ids go in as one JSON array, so the statement has the same two-part shape for any
    // number of chats. The rowid settles the order of messages with equal created_at, and
    // inTreeOrder relies on that order.
    const messages = await database.select(
      'messages',
      'WHERE chat_id IN (SELECT value FROM json_each(?)) ORDER BY created_at, rowid',
      JSON.stringify(chats.map(({ id }) => id)),
    )
    const bundle = toConversationBundle({ session, chats, messages }, { project, attachmentsOf })
    // The last point at which an abort leaves nothing of this session behind. After the write the
    // conversation is counted and announced even if the signal fires meanwhile.
    signal.throwIfAborted()
    const conversation = await writeConversationBundle(db, bundle)
    taken++
    lastId = conversation.id
    announceAttachments(bundle.attachments)
    announceConversation(conversation)
    await insertConversationTextInProjectTree(conversation)
  }

  for (const session of sessions) {
    if (signal.aborted)
      break
    const project = projectOf(session.folder_id)
    // Failed sessions count as done too: with 3 taken and 1 failed of 10, the fifth is reported as
    // 4 of 10.
    report(taken + failures.length, sessions.length, formatNotes([project.name, nameOf(session)]))
    const reason = await bring(session, project).catch((error: Error) => {
      // An error after an abort is taken as its consequence: no failure is noted, and the check at
      // the top of the loop ends the run.
      if (signal.aborted)
        return
      logError('Failed to migrate a conversation', error)
      return t('settings.dataMigrate.failures.messages')
    })
    if (reason)
      failures.push({ name: nameOf(session), reason })
  }

  // The step fails as a whole only if nothing was taken and something failed. A table without
  // sessions gives 0 taken and no failure, which is a success.
  return {
    detail: t('settings.dataMigrate.taken.conversations', { count: formatNumber(taken) }, taken),
    failures,
    hasFailed: taken === 0 && failures.length > 0,
    next: lastId === undefined
      ? undefined
      : {
          label: t('settings.dataMigrate.next.conversations'),
          async open() {
            await revealConversationNode(lastId!)
            return conversationRoute({ cid: lastId })
          },
        },
  }
}
