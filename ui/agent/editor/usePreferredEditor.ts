import type { DetectedEditor } from '#shared/channels/editors.ts'
import { createGlobalState } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import { logError } from '#ui/core/log/log.ts'
import { revealPathInFileManager } from '#ui/core/system/fileManager.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** The code editor that opens files which agents name: the chosen one, else the first that is installed. */
export const usePreferredEditor = createGlobalState(() => {
  const settings = useSettingsStore()
  const detectedEditors = shallowRef<DetectedEditor[]>([])
  const isDetectingEditors = shallowRef(true)
  /** Nothing as long as the user has chosen none: then files in prompts lead to the file manager. */
  const chosenEditor = computed(() => detectedEditors.value.find(({ id }) => id === settings.preferredEditorId))
  const preferredEditor = computed(() => chosenEditor.value ?? detectedEditors.value[0])

  async function detect(): Promise<void> {
    try {
      detectedEditors.value = await globalThis.desktopApi?.sendAndReceive('editors:detect') ?? []
    }
    catch (error) {
      logError('Could not look for code editors', error)
    }
    isDetectingEditors.value = false
  }
  void detect()

  return {
    detectedEditors,
    isDetectingEditors,
    chosenEditor,
    preferredEditor,
    detect,
    /** Without an editor, or when it does not start, the file manager shows the file. */
    async openFile(filePath: string): Promise<void> {
      const editorId = preferredEditor.value?.id
      const opened = editorId && await globalThis.desktopApi?.sendAndReceive('editors:open', { editorId, filePath }).catch(() => undefined)
      if (!opened || !opened.success)
        revealPathInFileManager(filePath)
    },
  }
})
