import { isRecord } from '#shared/isRecord.ts'
import { LIBRARY_CHOICES } from '../projects/dynamicSelection.ts'

/** The address of a search server is a setting by now: only old records and files by others name it in `searXngParams`. */
const PLACES = new Set([...LIBRARY_CHOICES, 'searXngParams'])

/** A picture on a server would tell that server whenever it is shown. */
const PICTURES = new Set(['avatarImageDataUrl', 'thumbnailUrl', 'thumbnail_url', 'thumbnailDataUrl', 'thumbnail_data_url'])
/** What attached pages say of themselves; elsewhere an "image" may be a variable of the user's. */
const PAGE_CARDS = new Set(['openGraph', 'twitter'])

const isOnServer = (picture: unknown) => typeof picture === 'string' && !picture.startsWith('data:')

function withoutPlace(name: string, value: unknown): unknown {
  if (PLACES.has(name))
    return undefined
  if (PAGE_CARDS.has(name) && isRecord(value) && isOnServer(value.image))
    return { ...value, image: null }
  return PICTURES.has(name) && isOnServer(value) ? null : value
}

/** A copy of what comes from elsewhere: it chooses no files of the user's library, sends their searches to no server of its own, and fetches no pictures. */
export const withoutForeignPlaces = <T>(record: T): T => JSON.parse(JSON.stringify(record), withoutPlace) as T
