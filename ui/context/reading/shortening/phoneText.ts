import { isUtf8 } from '#shared/web/markedEncoding.ts'

const CARDS = /^\s*BEGIN:V(?:CARD|CALENDAR)\b/i
/** Photos of contacts and files of appointments, which are written as codes. */
const FILE = /^([^:\n]{0,500};(?:ENCODING=)?(?:B|BASE64)(?:;[^:\n]{0,500})?:).+/gim
/** Phones write "Niccolò" as "N;ENCODING=QUOTED-PRINTABLE:=4E=69=63=63=6F=6C=C3=B2", also over several lines. */
const CODED = /^([^:\n]{0,500};ENCODING=QUOTED-PRINTABLE[^:\n]{0,500}:)((?:.*=\n)*.*)/gim

/** Watches note a place for each second of a hike, a ride or a run. */
const isRecording = (text: string) => /<(?:gpx|TrainingCenterDatabase)\b/.test(text.slice(0, 1000))
const POINT = /<(trkpt|Trackpoint)\b[^<>]*?(?:\/>|>[\s\S]{0,5000}?<\/\1>)\s*/g
const MOST_POINTS = 500

/** In the transcript of a meeting, Teams writes an id, two times and the speaker's name for each few words. */
const SAID = /^[\da-f-]{36}\/\S+\s+([\d:]+)\.\d+ --> \S+\s+<v ([^<>]+)>([^<]*)<\/v>\s*/gm

const [TAB, LINE_END, RETURN, BLANK, EQUALS] = [9, 10, 13, 32, 61]

/** Contacts and appointments with their long lines in one piece. Simple programs cut these within a letter, so this comes before the letters are read. */
export function joinCardLines(bytes: Uint8Array): Uint8Array {
  // Old Macs end lines with a return alone.
  if (!CARDS.test(new TextDecoder().decode(bytes.subarray(0, 100))) || !bytes.includes(LINE_END))
    return bytes
  const joined = new Uint8Array(bytes.length)
  let length = 0
  for (let place = 0; place < bytes.length; place++) {
    const byte = bytes[place]!
    const isFolded = byte === LINE_END && (bytes[place + 1] === BLANK || bytes[place + 1] === TAB)
    // Behind "=" the blank may belong to a coded text, so `readCards` decides.
    if (isFolded && joined[length - 1] !== EQUALS)
      place++
    else if (byte !== RETURN)
      joined[length++] = byte
  }
  return joined.subarray(0, length)
}

function readLetters(coded: string): string {
  const bytes = Uint8Array.from(coded.slice(1).split('='), code => Number.parseInt(code, 16))
  return new TextDecoder(isUtf8(bytes) ? 'utf-8' : 'latin1').decode(bytes)
}

function readCards(text: string): string {
  return text
    .replace(FILE, '$1…')
    .replace(CODED, (_, name: string, value: string) => name + value.replace(/=\n/g, '').replace(/(?:=[\dA-F]{2})+/gi, readLetters))
    .replace(/=\n[ \t]/g, '=')
}

function thinOut(text: string): string {
  const count = text.match(POINT)?.length ?? 0
  const step = Math.ceil(count / MOST_POINTS)
  if (step < 2)
    return text
  let place = 0
  return `[Only one in ${step} of the ${count} recorded points is here.]\n${text.replace(POINT, point => place++ % step === 0 ? point : '')}`
}

/** Whether a text begins like contacts, appointments or a recorded way. */
export const isPhoneText = (head: string): boolean => CARDS.test(head) || isRecording(head)

/** What phones, watches and meetings write, as people know it: without photos, codes, ids and most of the places of a way. */
export function readPhoneText(text: string): string {
  if (CARDS.test(text))
    return readCards(text)
  return isRecording(text) ? thinOut(text) : text.replace(SAID, '[$1] $2: $3\n')
}
