import { hasAddress } from '#shared/addresses.ts'
import { isAppleSilicon } from '#ui/core/desktop.ts'

/** Reads `desktopApi`, since the page has not yet taken over the addresses that are set for this machine. */
export const isMLXOffered = isAppleSilicon && (globalThis.desktopApi?.addresses.mlxEngine !== undefined || hasAddress('mlxEngine'))
