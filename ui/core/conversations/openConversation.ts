import { ref } from 'vue'

/** The conversation that is on screen, for code that cannot ask the router. */
export const openConversationId = ref<string>()
