import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { isLocalHost, isOwnEngine } from '../registry/isLocalHost.ts'
import { isZivuCliProxyProvider } from './providerKinds.ts'

interface Server { extras?: Record<string, unknown> | null }

const addressOf = ({ extras }: Server): string => useEnvironmentsStore().substituteEnvVars(String(extras?.inferenceEndpoint ?? ''))

/** Whether a provider's server stands on this machine or in its own network. */
export const isCloseBy = (provider: Server): boolean => isLocalHost(addressOf(provider))

/** Whether a provider's server is an engine of the user's own, and no gateway to the models of others. */
export const runsOwnModels = (provider: Server): boolean => isOwnEngine(addressOf(provider))

/** Whether a provider's models run on this machine or in its own network. The CLI proxy answers on this machine, but passes on what it gets. */
export const runsCloseBy = (provider: Server & { providerId: string }): boolean => isCloseBy(provider) && !isZivuCliProxyProvider(provider.providerId)
