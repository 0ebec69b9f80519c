import { useEnvironmentsStore } from '#ui/core/environments/environmentsStore.ts'
import { isLocalHost } from '../registry/isLocalHost.ts'

/** Whether a provider's server stands on this machine or in its own network. */
export const isCloseBy = ({ extras }: { extras?: Record<string, unknown> | null }): boolean => isLocalHost(useEnvironmentsStore().substituteEnvVars(String(extras?.inferenceEndpoint ?? '')))
