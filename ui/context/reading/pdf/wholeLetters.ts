/** Parts of letters, each followed by its letter. For all other parts, Unicode names the letter. */
const LETTERS = '⺒巳⺠民⻄西⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻫斉⻬齐⻭歯⻮齿⻯竜⻰龙⻲亀'

/** Writes letters that no search would find otherwise. Chinese and Japanese fonts have one drawing for "日" and for the part of letters that looks like it: browsers then write the part. */
export function writeWholeLetters(text: string): string {
  // Three letters share this part: "神戸" in Japanese, "客户" and "客戶" in Chinese. Other letters of the text tell which one is meant.
  const door = /[\u3041-\u30FA]/.test(text) ? '戸' : /[们这为时开业务电]/.test(text) ? '户' : '戶'
  const letters = `${LETTERS}\u2F3E${door}`
  return text
    .replace(/[\u2E80-\u2FD5]/g, part => letters.includes(part) ? letters[letters.indexOf(part) + 1]! : part.normalize('NFKC'))
    // This sign keeps letters from joining, as in "می‌شود". Latin letters do not join.
    .replace(/(?<![[\p{L}\p{M}]--\p{Script=Latin}])\u200C/gv, '')
    // "ำ" of Thai, and its like of Lao, are drawn as two signs, between which a tone may stand.
    .replace(/\u0E4D([\u0E48-\u0E4B]?)\u0E32/g, '$1\u0E33')
    .replace(/\u0ECD([\u0EC8-\u0ECB]?)\u0EB2/g, '$1\u0EB3')
}
