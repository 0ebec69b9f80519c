import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import { additions } from '#ui/core/room.ts'

declare module '#ui/core/room.ts' {
  interface Room {
    /** Entries in the menu of a provider; none for those that they do not fit. */
    providerMenu?: ((provider: LanguageModelProvider) => MenuItem[])[]
  }
}

export const roomItemsOf = (provider: LanguageModelProvider): MenuItem[] => additions('providerMenu').flatMap(itemsOf => itemsOf(provider))
