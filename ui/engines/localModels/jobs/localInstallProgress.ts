import type { SettingsSection } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useInstallJobsStore } from '../../jobs/installJobsStore.ts'

/** The downloads to this machine, beside the section of its models. */
export const localInstallProgress: NonNullable<SettingsSection['progress']> = () => {
  const { local, localPercent } = useInstallJobsStore().activeInstallSummary
  return { active: local > 0, value: localPercent, label: t('modelHub.activeDownloads', { count: local }, local) }
}
