import type { Room } from '#ui/core/room.ts'
import { fetchAllTags, fetchPromptTagsMap } from '#ui/data/tags/tags.ts'
import '#ui/chat/composer/composerAdditions.ts'
import '#ui/chat/messages/actions/messageAddOns.ts'
import '#ui/chat/messages/systemPrompt/systemPromptAdditions.ts'
import '#ui/data/workspaces/workspaceCopies.ts'
import '#ui/kit/search/tagSource.ts'

const fieldButton = () => import('./picker/PromptFieldButton.vue')

/** Texts that one sends again and again, and the steps that are made of them. */
export const prompts: Room = {
  name: 'prompts',
  composer: [
    {
      id: 'prompt-library',
      order: 20,
      group: 'model',
      defaultVisible: false,
      button: () => import('./composer/PromptsButton.vue'),
      menuEntry: { label: 'prompts', icon: 'tabler:books' },
      picker: () => import('./composer/ComposerPromptPicker.vue'),
    },
    {
      id: 'prompt-variables',
      order: 25,
      group: 'model',
      defaultVisible: true,
      button: () => import('./composer/VariablesButton.vue'),
      picker: () => import('./composer/ComposerVariables.vue'),
      status: () => import('./composer/VariablesButton.vue'),
    },
  ],
  composerStrips: [{ place: 'inside', order: 0, component: () => import('./composer/slashKey.ts') }],
  systemPromptTools: [() => import('./library/QuickPromptSave.vue'), fieldButton],
  messageEditorTools: [fieldButton],
  workspaceCopies: [{
    id: 'prompts',
    order: 20,
    label: 'prompts',
    isPreselected: false,
    tables: ['tags', 'promptsLibraryFolders', 'promptsLibraryPrompts', 'promptsVersions', 'promptsToTags'],
  }],
  answers: { fetchTags: fetchAllTags, fetchTagsOfPrompts: fetchPromptTagsMap },
}
