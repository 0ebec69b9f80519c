const ROMAN = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 }

function toRoman(count: number): string {
  let rest = count
  return Object.entries(ROMAN).map(([numeral, value]) => {
    const times = Math.floor(rest / value)
    rest %= value
    return numeral.repeat(times)
  }).join('')
}

/** After "z" come "aa" and "bb". */
const toLetters = (count: number): string => String.fromCharCode(97 + (count - 1) % 26).repeat(Math.ceil(count / 26))

/** After "z" come "aa" and "ab", as in the columns of a spreadsheet. */
const toColumn = (count: number): string => count > 0 ? toColumn(Math.floor((count - 1) / 26)) + toLetters((count - 1) % 26 + 1) : ''

/** Named as in Word's files. OpenDocument shows the first ones: "甲, 乙, 丙, ...". */
const ALPHABETS: Record<string, string> = {
  ideographTraditional: '甲乙丙丁戊己庚辛壬癸',
  aiueo: 'アイウエオカキクケコサシスセソタチツテト',
  iroha: 'イロハニホヘトチリヌルヲワカヨタレソツネ',
  ganada: '가나다라마바사아자차카타파하',
  chosung: 'ㄱㄴㄷㄹㅁㅂㅅㅇㅈㅊㅋㅌㅍㅎ',
  decimalEnclosedCircle: '①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳',
  russianLower: 'абвгдежзиклмнопрстуфхцчшщыэюя',
  russianUpper: 'АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЫЭЮЯ',
  arabicAlpha: 'أبتثجحخدذرزسشصضطظعغفقكلمنهوي',
  arabicAbjad: 'ابجدهوزحطيكلمنسعفصقرشتثخذضظغ',
  hebrew2: 'אבגדהוזחטיכלמנסעפצקרשת',
  thaiLetters: 'กขคงจฉชซฌญฎฏฐฑฒณดตถทธนบปผฝพฟภมยรลวศษสหฬอฮ',
}
const ideographs = new Intl.NumberFormat('zh-u-nu-hanidec')

/** Letters that are added up: "כא" for 21. 15 and 16 are written otherwise, since they would name God. */
function toHebrew(count: number): string {
  const letters = ['', ...'יכלמנסעפצ'][Math.floor(count / 10)]! + ['', ...'אבגדהוזחט'][count % 10]!
  return letters.replace('יה', 'טו').replace('יו', 'טז')
}

/** "б" or "二十一". From 100 on, each language writes ideographs in its own way. */
function toOtherScript(count: number, format: string): string | undefined {
  if (/^(?:(?:chinese|taiwanese|japanese)Counting|ideographDigital|一)/.test(format))
    return count < 100 ? ideographs.format(count).replace(/(?<=.)(?=.$)/, '十').replace(/^一(?=十)|〇$/g, '') : undefined
  if (/^(?:hebrew1|א, י)/.test(format))
    return count < 100 ? toHebrew(count) : undefined
  const signs = format.replaceAll(', ', '')
  return Object.entries(ALPHABETS).find(([name, alphabet]) =>
    format.startsWith(name)
    || signs.startsWith(alphabet.slice(0, 3))
    // OpenDocument names this alphabet by its language: "а, б, .., аа, аб, ... (ru)".
    || (format.endsWith('(ru)') && format[0] === alphabet[0]),
  )?.[1][count - 1]
}

/** A number in a format of Word's lists, or in one of OpenDocument's ("Column"). Formats that are not named here are written in digits. */
export function toNumeral(count: number, format: string): string {
  if (format === 'none' || format === 'bullet')
    return ''
  // A list may begin at any number, and letters for a large one would have no end.
  if (count < 1 || count > 3999)
    return String(count)
  switch (format) {
    case 'decimalZero': return String(count).padStart(2, '0')
    case 'lowerLetter': return toLetters(count)
    case 'upperLetter': return toLetters(count).toUpperCase()
    case 'lowerColumn': return toColumn(count)
    case 'upperColumn': return toColumn(count).toUpperCase()
    case 'lowerRoman': return toRoman(count)
    case 'upperRoman': return toRoman(count).toUpperCase()
    // "0001, 0002, 0003, ..." tells how many digits there are.
    default: return toOtherScript(count, format) ?? String(count).padStart(/^0+1(?=,)/.exec(format)?.[0].length ?? 0, '0')
  }
}
