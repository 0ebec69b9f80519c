import { refAutoReset } from '@vueuse/core'

/** What only a screen reader says, such as that something was copied. The application's root component holds it. */
export const spokenNews = refAutoReset('', 1500)
