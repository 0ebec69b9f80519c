import type { EntryActivity, SettingsSection } from '#ui/core/room.ts'
import type { InstallSummary } from './localEngines.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { localEngines } from './localEngines.ts'

const NONE: InstallSummary = { local: 0, remote: 0, localPercent: 0, remotePercent: 0, localFailed: 0, remoteFailed: 0 }
const summary = (): InstallSummary => localEngines()?.activeInstallSummary() ?? NONE

/** What goes on; once nothing does, what has failed and waits for the user. */
function describe(active: number, failed: number) {
  const hasFailed = active === 0 && failed > 0
  const count = hasFailed ? failed : active
  return {
    count,
    hasFailed,
    title: hasFailed ? t('modelHub.localModels.job.failedDownloads', { count }, count) : t('modelHub.activeDownloads', { count }, count),
  }
}

type Progress = NonNullable<SettingsSection['progress']>

function progressOf(active: number, failed: number, value: number): ReturnType<Progress> {
  const { count, hasFailed, title } = describe(active, failed)
  return { active: count > 0, hasFailed, value, label: title }
}

/** The downloads to this machine, beside the section of its models. */
export const localInstallProgress: Progress = () => progressOf(summary().local, summary().localFailed, summary().localPercent)

/** The downloads to servers elsewhere, beside the section of their providers. */
export const remoteInstallProgress: Progress = () => progressOf(summary().remote, summary().remoteFailed, summary().remotePercent)

/** All downloads of engines and models, beside the way to their settings. */
export function installActivity(): EntryActivity | undefined {
  const { local, remote, localFailed, remoteFailed } = summary()
  const { count, hasFailed, title } = describe(local + remote, localFailed + remoteFailed)
  if (count === 0)
    return undefined
  const parts = [
    {
      icon: 'tabler:cloud-download',
      label: t('modelHub.languageModelsProviders.title'),
      count: hasFailed ? remoteFailed : remote,
      route: '/settings/model-providers',
    },
    { icon: 'tabler:device-desktop-bolt', label: t('modelHub.localModels.title'), count: hasFailed ? localFailed : local, route: '/settings/local-models' },
  ].filter(part => part.count > 0)
  return {
    count,
    hasFailed,
    title,
    subtitle: '',
    icon: hasFailed ? 'tabler:alert-triangle' : 'tabler:download',
    isCounted: !hasFailed,
    parts,
    route: parts[0]!.route,
  }
}
