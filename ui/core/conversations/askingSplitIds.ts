import { reactive } from 'vue'

/** Splits whose reply goes on only when the user has allowed or denied something. */
export const askingSplitIds = reactive(new Set<string>())
