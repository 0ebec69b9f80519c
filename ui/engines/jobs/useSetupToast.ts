/*
 * Keeps one toast for an engine that is being installed for the first time. One watcher swaps the
 * toast when that engine changes, the other rewrites its text as the percent moves, and both share
 * `shown`.
 */
import type { ModelEngine } from '#shared/engines/modelDownload.ts'
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import { computed, watch } from 'vue'
import { useRoute } from 'vue-router'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { engineLooks } from '../engineLooks.ts'
import { useLlamaCppSetupStore } from '../llamaCpp/llamaCppSetupStore.ts'
import { useLocalAISetupStore } from '../localAI/localAISetupStore.ts'
import { useMLXSetupStore } from '../mlx/mlxSetupStore.ts'
import { engineJobOf } from './engineSetup.ts'
import { useInstallJobsStore } from './installJobsStore.ts'

const GROUP = 'engineSetup'

/** Tells on every page which engine is being set up, and how far it is. The welcome page shows this itself. */
export function useSetupToast(): void {
  const route = useRoute()
  const toast = useAppToast()
  const jobs = useInstallJobsStore()
  const stores = { localai: useLocalAISetupStore(), mlx: useMLXSetupStore(), llamacpp: useLlamaCppSetupStore() }
  // Comparing with false leaves out updates as well as engines without an installation. If several
  // are set up at once, the order of `stores` decides.
  const engine = computed(() =>
    route.path === '/welcome-app' ? undefined : (Object.keys(stores) as ModelEngine[]).find(id => stores[id].installation?.isUpdate === false),
  )
  const percent = computed(() => engine.value && stores[engine.value].installation?.percent)
  const describe = () => ({
    detail: percent.value === undefined ? t('sharedService.setup.preparing') : t('sharedService.setup.installing', { progress: percent.value }),
    percent: percent.value ?? 0,
  })
  // The engine's own job is left out, since only a model that is still to come justifies the
  // closing words.
  const isModelWaiting = (id: ModelEngine) =>
    jobs.activeJobs.some(job =>
      job.engine === id && job.jobId !== engineJobOf(id) && job.installTarget === 'local' && ['startingService', 'preparing'].includes(job.phase),
    )
  let shown: ToastMessage | undefined

  // Running at once covers a page that opens during a setup; `earlier` is undefined then, so no
  // closing words appear.
  watch(engine, (id, earlier) => {
    toast.removeGroup(GROUP)
    shown = id && { severity: 'info', summary: t('sharedService.setup.settingUp', { engine: engineLooks[id].label }), ...describe(), group: GROUP }
    if (shown)
      toast.add(shown)
    else if (earlier && isModelWaiting(earlier))
      toast.add({ severity: 'info', summary: engineLooks[earlier].label, detail: t('sharedService.setup.modelFollows'), group: GROUP, life: 5000 })
  }, { immediate: true })
  // Without a toast `shown` is undefined and nothing is updated.
  watch(percent, () => shown && toast.update(shown, describe()))
}
