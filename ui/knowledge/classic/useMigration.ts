import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { ref } from 'vue'
import { useRouter } from 'vue-router'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatSentences } from '#ui/core/i18n/languageFormats.ts'
import { tellDone } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { useConfirmDialogs } from '#ui/kit/overlays/useConfirmDialogs.ts'
import { useStackActions } from '../page/useStackActions.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { findLostSources } from './findLostSources.ts'
import { migrateStack } from './migrateStack.ts'

/** The stacks whose copies are being taken over now. */
const underWay = ref(new Set<string>())

/** Looking for the sources takes a moment, in which the button can be pressed again. */
let isAsking = false

/** Lets the user turn a stack of an older version into one that is composed here. */
export function useMigration() {
  const router = useRouter()
  const store = useKnowledgeStackV2Store()
  const { take } = useStackActions()
  const { confirmAction } = useConfirmDialogs()

  async function migrate(id: string): Promise<void> {
    if (underWay.value.has(id))
      return
    underWay.value.add(id)
    const isDone = await take(Result.from(async () => {
      // A run that is under way would write its rest into the new store.
      await store.whenComposed(id)
      return migrateStack(id)
    }))
    underWay.value.delete(id)
    if (!isDone)
      return
    tellDone(t('knowledgeStack.migrate.done'), 5000)
    // A user who has gone to another page stays there.
    if (router.currentRoute.value.path.startsWith('/knowledge-stacks'))
      await router.push(`/knowledge-stacks/${id}`)
  }

  async function askToMigrate(stack: KnowledgeStackRow): Promise<void> {
    if (isAsking)
      return
    isAsking = true
    const lost = (await findLostSources(stack).finally(() => isAsking = false)).length
    await confirmAction({
      header: t('knowledgeStack.migrate.header'),
      message: formatSentences([t('knowledgeStack.migrate.message'), lost > 0 && t('knowledgeStack.migrate.lost', {}, lost)]),
      acceptLabel: t('knowledgeStack.migrate.accept'),
      isAlwaysAsked: lost > 0,
      onConfirm: () => migrate(stack.id),
    })
  }

  return { isMigrating: (id: string) => underWay.value.has(id), askToMigrate }
}
