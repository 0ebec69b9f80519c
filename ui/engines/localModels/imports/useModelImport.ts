import { ref } from 'vue'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { tellError, useAppToast } from '#ui/core/toast.ts'
import { useLlamaCppModelsStore } from '../../llamaCpp/llamaCppModelsStore.ts'

const text = (name: string, values = {}) => t(`modelHub.localModels.import.${name}`, values)

/** Takes over model files that are on this machine already, one at a time. */
export function useModelImport() {
  const models = useLlamaCppModelsStore()
  const isPicking = ref(false)
  /** The name of the file that is being imported. */
  const current = ref<string>()

  async function pickFile(): Promise<string | undefined> {
    isPicking.value = true
    const answer = await Result.from(() => requireDesktopApi().sendAndReceive('openDialog', 'showOpenDialog', { title: text('selectGguf'), properties: ['openFile'], filters: [{ name: text('modelFiles'), extensions: ['gguf'] }] }))
    isPicking.value = false
    if (answer.isOk)
      return answer.value.filePaths[0]
    logError('Failed to open file picker', answer.error)
    tellError(text('pickerFailed'), 3000)
  }

  /** Answers whether a model came in. */
  async function importFile(path: string): Promise<boolean> {
    const file = path.split(/[\\/]/).at(-1)!
    current.value = file
    const imported = await runJob({ name: text('importing'), isQuiet: true }, () => models.importFile(path))
    current.value = undefined
    if (imported.isErr) {
      tellError(text('failed', { file, reason: imported.error.message }), 8000)
      return false
    }
    const { isNew, message } = imported.value
    useAppToast().add({ severity: isNew ? 'success' : 'info', summary: t('done'), detail: message || text(isNew ? 'imported' : 'unchanged', { file }), life: 5000 })
    return true
  }

  /** Answers whether a model came in. */
  async function pickAndImport(): Promise<boolean> {
    if (isPicking.value || current.value)
      return false
    const path = await pickFile()
    return path !== undefined && importFile(path)
  }

  return { isPicking, current, pickAndImport }
}
