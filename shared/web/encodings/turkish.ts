/** "ı" and "İ" would be "ý" and "Ý" elsewhere. No letter stands beside them that Turkish lacks. The detector knows texts, but not lists of goods. */
export function isTurkish(sample: Uint8Array): boolean {
  const text = new TextDecoder('windows-1254').decode(sample)
  return /[ıİ]/.test(text) && /[ğş]/i.test(text) && !/[\x8D\x8E\x9D\x9Eàáãäåæèéêëìíïñòóôõøùúÿš]/i.test(text)
}
