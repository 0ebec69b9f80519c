/*
 * Builds a toast button that switches on the setting for empty projects and then confirms it.
 */
import type { ToastMessage } from '#ui/core/notices/toast.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone } from '#ui/core/notices/toast.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/** For a message about a project that the sidebar does not show yet. */
export function showEmptyProjectsAction(): ToastMessage['action'] {
  return {
    label: t('project.emptyProjectVisibilityToast.showButton'),
    async run() {
      // The result is checked because a failed save comes back as a value; the confirmation must
      // not appear then.
      const saved = await useSettingsStore().setSetting(SETTINGS_KEYS.CONVERSATION.TREE.SHOW_EMPTY_FOLDERS, '1')
      if (saved.isOk)
        tellDone(t('project.emptyProjectVisibilityToast.enabled'), 2000)
    },
  }
}
