/*
 * Checks which captions `chooseCaptions` takes. A row holds its title, the tracks as words, the
 * voices and the expected name. The star stays in the name but not in the language code.
 */
import { expect, it } from 'vitest'
import { chooseCaptions } from './transcript.ts'

/** Captions by a machine are marked with "*". */
const tracksOf = (list: string) => list.split(' ').map(name => ({ name, language_code: name.replace('*', ''), ...name.endsWith('*') && { kind: 'asr' } }))
/** Its usual captions are the third. */
const NAMELESS_VOICE = { audio_tracks: [{ default_caption_track_index: 2 }], default_audio_track_index: 0 }
/**
 * The first voice is the usual one, so in the row with "en-US.4" only the ending can bring the
 * second voice forward.
 */
const voicesOf = (...ids: string[]) => ({ audio_tracks: ids.map(id => ({ audio_track_id: id })), default_audio_track_index: 0 })

it.each([
  ['what a machine has heard', 'de fr en*', undefined, 'en*'],
  ['what a person has written in the same language', 'fr en* en-GB', undefined, 'en-GB'],
  ['the original voice of a dubbed video', 'ar* en* es*', voicesOf('ar.10', 'en-US.4'), 'en*'],
  ['the usual voice, if none is marked as the original', 'ar* en* es*', voicesOf('es.3', 'ar.10'), 'es*'],
  ['the only captions, though in another language', 'en', voicesOf('ko.4'), 'en'],
  ['the captions that belong to a voice without a name', 'ar* de en*', NAMELESS_VOICE, 'en*'],
])('takes %s', (_, tracks, voices, expected) => {
  expect(chooseCaptions(tracksOf(tracks), voices)?.name).toBe(expected)
})
