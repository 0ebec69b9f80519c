import { ref } from 'vue'

/** The user has chosen another workspace. The former one shows until the page loads anew, but takes no more prompts. */
export const isSwitchingWorkspace = ref(false)
