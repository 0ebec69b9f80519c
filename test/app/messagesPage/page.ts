/*
 * Mounts the chat's message list on a page of its own and puts functions on globalThis by which a
 * test drives it. showMessages turns sample messages into a tree and writes it into keyed state
 * under the split's id; the list reads its tree for the same split and draws the messages on the
 * active path. What the messages ask of the split's services, and the actions they emit, lands in
 * one shared array. While there is no tree, the list draws no messages.
 */
import type { MessageActionTarget, MessageRenderingAction } from '#ui/chat/messageActions/messageRenderingActions.ts'
import type { ActiveLineagePath, MessageNode } from '#ui/chat/tree/messageNode.ts'
import UApp from '@nuxt/ui/components/App.vue'
import { useToast } from '@nuxt/ui/composables'
import ui from '@nuxt/ui/vue-plugin'
import { until } from '@vueuse/core'
import { createPinia } from 'pinia'
import { createApp, effectScope, h, provide } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import { scrollToMessage } from '#ui/chat/messages/branches/scrollToMessage.ts'
import MessageView from '#ui/chat/messages/MessageView.vue'
import { useChatSearch } from '#ui/chat/search/useChatSearch.ts'
import { useSplitSubmittingFlag } from '#ui/chat/session/splitState.ts'
import { SPLIT_SERVICES } from '#ui/chat/split/splitServices.ts'
import { activeDescendants } from '#ui/chat/tree/messageNode.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { i18n } from '#ui/core/i18n/i18n.ts'
import { useKeyedState } from '#ui/core/keyedState.ts'
import { provideToasts } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { kitPlugin } from '#ui/kit/kitPlugin.ts'
import './page.css'

/**
 * The state keys, the element ids and the messages' splitId are built from it, so the functions
 * below and the list meet on the same split.
 */
const SPLIT = 'split'

/** A message of a test; what is missing is empty. */
export type SampleMessage = Partial<Omit<MessageNode, 'children'>> & { id: string, children?: SampleMessage[] }

/** The calls that the messages made to the split's services. */
const calls: unknown[][] = []

/** The list of a split, whose services only note what they are asked for. */
const List = {
  setup() {
    provideToasts(useToast())
    const { messageTree, activeLineagePath, findNodeInTree } = useMessageTree(SPLIT)
    // push returns the new length, which is at least 1, so the service resolves to true.
    provide(SPLIT_SERVICES.RESEND_MESSAGE, async ({ id }) => calls.push(['resend', id]) > 0)
    provide(SPLIT_SERVICES.UPDATE_MESSAGE_NODE, async (id, changes) => {
      calls.push(['update', id, changes])
      // The changes go into the found node, and that node is the result. An id without a node
      // makes Object.assign throw, which rejects the promise.
      return Result.ok(Object.assign(findNodeInTree(id)!, changes))
    })
    provide(SPLIT_SERVICES.SAVE_USER_MESSAGE_AS_BRANCH, async (edit) => {
      calls.push(['branch', edit])
      // The edit is noted first and then refused, so a test sees both what was asked and how a
      // message deals with the failure.
      return Result.err(new Error('The branch was refused'))
    })

    return () => {
      // A branch beside the active path is not drawn, and isLast counts within the drawn messages,
      // not within the whole tree.
      const messages = messageTree.value ? activeDescendants(messageTree.value, activeLineagePath.value) : []
      return h('section', { id: `split-${SPLIT}`, class: 'relative flex h-screen flex-col bg-default' }, [
        h('div', { class: 'overflow-y-thin min-h-0 flex-1 overflow-y-auto' }, [
          h('div', { class: 'mx-auto flex w-[calc(100%-3rem)] max-w-message flex-col gap-5 py-4' }, messages.map((node, index) => h(MessageView, {
            key: node.id,
            node,
            splitId: SPLIT,
            isLast: index === messages.length - 1,
            // Actions share the array with the service calls, under their own names, so the order
            // between both kinds is kept.
            onApplyAction: (action: MessageRenderingAction, { id }: MessageActionTarget) => calls.push([action, id]),
          }))),
        ]),
        h('div', { id: `chatSplit-${SPLIT}`, class: 'h-20 shrink-0 border-t border-default' }),
      ])
    }
  },
}

/**
 * The memory history leaves the browser's address alone, and the pattern matches every path.
 */
const router = createRouter({ history: createMemoryHistory(), routes: [{ path: '/:rest(.*)*', component: List }] })
// The plugins are installed before mount, because the first render already relies on them.
createApp(() => h(UApp, () => h(List))).use(createPinia()).use(i18n).use(ui).use(kitPlugin).use(router).mount('#app')

const tree = useMessageTree(SPLIT)

/** Not by calling itself: conversations are thousands of messages deep. */
function toNode(first: SampleMessage, parentId: string): MessageNode {
  // The order of the spreads decides: a sample overrides the defaults, the role and the parent,
  // but not children and isLeaf. So { id: 'a', role: 'assistant' } stays an assistant message and
  // becomes a leaf.
  const create = ({ children = [], ...message }: SampleMessage, branchParentId: string): MessageNode =>
    ({ ...tree.getSystemMessageNode({}), role: 'user', branchParentId, ...message, children: [], isLeaf: children.length === 0 })
  const root = create(first, parentId)
  const open = [{ message: first, node: root }]
  // The last entry is taken first, yet siblings keep their order, since they are attached before
  // they are opened. For a with children b and c, c is opened before b, but a.children is [b, c].
  for (let next = open.pop(); next; next = open.pop()) {
    for (const child of next.message.children ?? []) {
      const node = create(child, next.node.id)
      next.node.children.push(node)
      open.push({ message: child, node })
    }
  }
  return root
}

const page = {
  calls,
  scrollToMessage,
  showMessages(first: SampleMessage[], path: ActiveLineagePath = {}) {
    // The samples hang below a system message, so several of them are alternative beginnings of
    // the chat.
    const root = tree.getSystemMessageNode({})
    root.children = first.map(message => toNode(message, root.id))
    // Without a path, an empty one replaces whatever an earlier call had chosen.
    useKeyedState<ActiveLineagePath | null>(`activeLineagePath-${SPLIT}`, () => null).value = path
    useKeyedState<MessageNode | null>(`messageTree-${SPLIT}`, () => null).value = root
  },
  /** Milliseconds until all messages were searched. */
  async countMatches(word: string): Promise<number> {
    // Outside a component nothing would end the search's effects, so a scope owns them until the
    // measurement is over.
    const scope = effectScope()
    const { query, matches } = scope.run(() => useChatSearch(() => activeDescendants(tree.messageTree.value!, tree.activeLineagePath.value)))!
    const start = performance.now()
    query.value = word
    // Resolves at the first change of matches; a word that changes nothing would leave the caller
    // waiting. A tree must have been shown before.
    await until(matches).changed()
    const time = performance.now() - start
    scope.stop()
    return time
  },
  changeMessage: (id: string, changes: Partial<MessageNode>) => void Object.assign(tree.findNodeInTree(id)!, changes),
  /** As the summary of a context shield does. */
  holdSplit: () => void (useSplitSubmittingFlag(SPLIT).value = true),
}

/** What tests and measurements do in the page. */
export type MessagesPage = typeof page
// Each member becomes a global of its own. calls stays the same array, so later entries show up in
// it too.
Object.assign(globalThis, page)
