import { ref } from 'vue'

/** The conversation that is on screen, for those below the router who must know. */
export const openConversationId = ref<string>()
