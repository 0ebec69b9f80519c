/*
 * Searches conversations and messages for the text typed in the palette and turns the rows into
 * commands. A change of the query or of the open state starts a short timer, then one loop
 * searches until its result fits what is wanted at that moment. Both kinds are stored together,
 * with the query they belong to, so the list never mixes two searches. How many of them show is
 * kept apart from the hits, so that showing more needs no new search.
 */
import type { Ref } from 'vue'
import type { CommandPaletteCommand } from '#ui/core/page/commands.ts'
import { computed, ref, shallowRef, watch } from 'vue'
import { useRouter } from 'vue-router'
import { excerptOfMarkdown } from '#ui/chat/messages/content/excerptOfMarkdown.ts'
import { setChatNavigation } from '#ui/chat/session/chatNavigation.ts'
import { conversationRoute } from '#ui/core/conversations/conversationRoute.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { currentLanguage } from '#ui/core/i18n/languageFormats.ts'
import { useUiFlags } from '#ui/core/page/uiFlags.ts'
import { searchConversationTexts } from '#ui/data/conversations/conversationTexts.ts'
import { searchMessages } from '#ui/data/conversations/messageSearch.ts'
import { getActiveWorkspaceDbHandle, isWorkspaceDbHandleCurrent } from '#ui/data/database/workspaceDb.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { formatChatTimestamp } from '#ui/kit/format/dateTime.ts'
import { isPageFree } from './commandContext.ts'

/**
 * Counted from the last change, since each change clears the timer before it sets a new one.
 */
const PAUSE_MS = 80
const SHORTEST_QUERY = 2
const SHOWN_AT_FIRST = 5
const SHOWN_MORE = 10
/**
 * Limit for the rows of each kind. A search that returns exactly this many counts as cut off.
 */
const MOST = 50

type Kind = 'conversations' | 'messages'
/** When as many are found as were asked for, there may be more. */
interface Hits { commands: CommandPaletteCommand[], areAll: boolean }
/**
 * Makes a new object each time, because showing more changes the counts in place. A shared
 * constant would keep the raised counts for the next query.
 */
const atFirst = (): Record<Kind, number> => ({ conversations: SHOWN_AT_FIRST, messages: SHOWN_AT_FIRST })

/** Conversations and messages that hold what is typed, as commands that open them. */
export function usePaletteSearch(query: Readonly<Ref<string>>, isOpen: Readonly<Ref<boolean>>) {
  const router = useRouter()
  const { closeCommandPaletteNavigableSurfaces } = useUiFlags()
  const hits = shallowRef<Record<Kind, Hits>>()
  /** The query that the hits are for. */
  const searched = ref<string>()
  const shown = ref(atFirst())
  let timer: ReturnType<typeof setTimeout> | undefined
  let isSearching = false

  function open(conversationId: string) {
    closeCommandPaletteNavigableSurfaces()
    return router.push(conversationRoute({ cid: conversationId }))
  }

  // A failed search counts as one without hits, so the messages can still show when only this half
  // fails.
  async function findConversations(text: string): Promise<Hits> {
    const rows = (await searchConversationTexts(text, MOST)).unwrap(found => found, () => [])
    const commands = rows.map(({ id, title, archivedAt, lastActivityAt, createdAt }): CommandPaletteCommand => {
      const kind = t(archivedAt ? 'commandPalette.hits.archivedConversation' : 'commandPalette.hits.conversation')
      const time = formatChatTimestamp({ date: parseDatabaseTimestamp(lastActivityAt ?? createdAt), locale: currentLanguage(), now: new Date() })
      return {
        id: `command-palette.conversation.${id}`,
        label: title,
        description: `${kind} · ${time}`,
        icon: archivedAt ? 'tabler:archive' : 'tabler:message-circle',
        section: 'conversations',
        keywords: [kind],
        foundFor: text,
        isVisible: isPageFree,
        execute: () => open(id),
      }
    })
    return { commands, areAll: rows.length < MOST }
  }

  async function findMessages(text: string): Promise<Hits> {
    // The rows are grouped by conversation, role and snippet, and the first row of each group
    // stays, in the order found.
    const rows = (await searchMessages(text, MOST)).unwrap(found => found, () => [])
    // Splits that follow each other have the same prompts, and nobody could tell their rows apart.
    const different = Map.groupBy(rows, ({ conversationId, role, snippet }) => [conversationId, role, snippet].join(' ')).values().map(([first]) => first!)
    const commands = different
      .map(({ messageId, chatSplitId, conversationId, conversationTitle, conversationArchivedAt, role, snippet }): CommandPaletteCommand => ({
        id: `command-palette.message.${messageId}`,
        label: conversationTitle,
        speaker: t(role === USER_ROLE ? 'you' : 'message.assistant'),
        description: excerptOfMarkdown(snippet),
        icon: conversationArchivedAt ? 'tabler:archive' : 'tabler:message',
        section: 'messages',
        keywords: [t(conversationArchivedAt ? 'commandPalette.hits.archivedMessage' : 'commandPalette.hits.message')],
        foundFor: text,
        isVisible: isPageFree,
        // The message to scroll to is set before the route changes, so it is in place by the time
        // the conversation opens.
        execute() {
          setChatNavigation({ chatMessageToScrollTo: messageId, chatSplitId, text })
          return open(conversationId)
        },
      }))
      .toArray()
    // Compares the rows, not the commands, as the limit applies before equal rows are merged. If
    // 50 rows merge into 45 commands, there may still be more.
    return { commands, areAll: rows.length < MOST }
  }

  /** What is asked for now: nothing in a closed palette. A sign of Chinese or Japanese is a word already. */
  function wanted(): string | undefined {
    // Spaces around the text do not count: " a " is too short, while " ab " is searched as "ab".
    const text = query.value.trim()
    return isOpen.value && (text.length >= SHORTEST_QUERY || /\p{Script=Han}/u.test(text)) ? text : undefined
  }

  /** One search at a time: each waits for those before it, also for those that nobody needs any more. */
  async function search(): Promise<void> {
    // A call during a running search may simply return, since the loop below reads the wanted text
    // again after each round.
    if (isSearching)
      return
    isSearching = true
    // Ends when nothing is wanted or the wanted text is done. If "ca" becomes "cat" during a
    // search, the hits for "ca" are dropped and the next round searches "cat".
    for (let text = wanted(), done; text && text !== done; text = wanted()) {
      const workspace = getActiveWorkspaceDbHandle()
      const [conversations, messages] = await Promise.all([findConversations(text), findMessages(text)])
      // Stays false if the workspace has changed during the search. The rows then belong to the
      // former one, and the same text is searched again.
      done = isWorkspaceDbHandleCurrent(workspace) && text
      if (done && wanted() === text) {
        hits.value = { conversations, messages }
        searched.value = text
      }
    }
    isSearching = false
  }

  // Watches the trimmed text, so a space typed at the end neither restarts the search nor folds up
  // the list. Old hits stay until new ones replace them, but go at once when nothing is wanted.
  watch([() => query.value.trim(), isOpen], () => {
    clearTimeout(timer)
    shown.value = atFirst()
    if (wanted())
      timer = setTimeout(() => void search(), PAUSE_MS)
    else
      hits.value = searched.value = undefined
  })

  function showMore(kind: Kind, count: number | string): CommandPaletteCommand {
    return {
      id: `command-palette.${kind}.show-more`,
      label: t(`commandPalette.showMore.${kind}.label`),
      description: t(`commandPalette.showMore.${kind}.description`, { count }),
      icon: 'tabler:chevrons-down',
      section: kind,
      keywords: [],
      foundFor: query.value.trim(),
      isLast: true,
      keepOpen: true,
      // Raises the count from 5 to 15, then to 25. The next change of the query or of the open
      // state sets it back.
      execute: () => void (shown.value[kind] += SHOWN_MORE),
    }
  }

  return {
    isStillSearching: computed(() => wanted() !== undefined && wanted() !== searched.value),
    /** What was found for the query, or for the one before while the search goes on. */
    hitCommands: (): CommandPaletteCommand[] => (['conversations', 'messages'] as const).flatMap((kind) => {
      // Without hits the list is empty and the rest is 0, so a missing areAll is never used. With
      // 12 hits and 5 shown, the last row says 7; with 50 hits it says "45+".
      const { commands = [], areAll } = hits.value?.[kind] ?? {}
      const visible = commands.slice(0, shown.value[kind])
      const rest = commands.length - visible.length
      return rest > 0 ? [...visible, showMore(kind, areAll ? rest : `${rest}+`)] : visible
    }),
  }
}
