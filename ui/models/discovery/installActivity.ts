import type { EntryActivity, SettingsSection } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { localEngines } from './localEngines.ts'

const titleFor = (count: number): string => t('modelHub.activeDownloads', { count }, count)

/** The downloads to servers elsewhere, beside the section of their providers. */
export const remoteInstallProgress: NonNullable<SettingsSection['progress']> = () => {
  const { remote = 0, remotePercent = 0 } = localEngines()?.activeInstallSummary() ?? {}
  return { active: remote > 0, value: remotePercent, label: titleFor(remote) }
}

/** All downloads of engines and models, beside the way to the settings. */
export function installActivity(): EntryActivity | undefined {
  const { local = 0, total: count = 0 } = localEngines()?.activeInstallSummary() ?? {}
  return count > 0 ? { count, title: titleFor(count), subtitle: '', icon: 'tabler:download', route: local > 0 ? '/settings/local-models' : '/settings/model-providers' } : undefined
}
