import type { Room } from '#ui/core/room.ts'
import { fetchPersonaTagNames } from '#ui/data/tags/tags.ts'
import '#ui/kit/search/tagSource.ts'

/** Who answers and who asks: personas and crews of a chat, and the user's own personas. */
export const personas: Room = {
  name: 'personas',
  answers: { fetchTagsOfPersonas: fetchPersonaTagNames },
}
