/**
 * Holds the words that the metadata code leaves out, as sets built from lists in one string. The
 * split is at single blanks, and lookups use lowercased text, so a list needs lowercase words with
 * exactly one blank between them; a capital would never match. Two sets keep filler out of the
 * counts that rank sentences and tags, and the one for transcripts includes the one for documents,
 * so a word added there works for both. The third is compared with whole tags: "video" goes, but a
 * model's "video editing" stays.
 */
const words = (text: string) => new Set(text.split(' '))

/** Words that say nothing of what a text is about. */
export const DOCUMENT_STOP_WORDS: ReadonlySet<string> = words(
  'about above after again against all also although always among another any anything around are because been before being below between both but came can cannot come could did does doing done down during each either else ever every few for from further get give given goes going had has have having here hers herself him himself his how however into its itself just know less like made make many may maybe might more most much must myself need never next nor not nothing now off often once one only onto other others our ours ourselves out over own page perhaps put rather really said same say see seem several shall she should since some something soon still such take than that the their theirs them themselves then there therefore these they thing things this those though through thus too toward towards under until upon use used using very want was way well were what when where whether which while who whole whom whose why will with within without would yet you your yours yourself yourselves http https www',
)

/** Spoken language has more of them. */
export const TRANSCRIPT_STOP_WORDS: ReadonlySet<string> = new Set([
  ...DOCUMENT_STOP_WORDS,
  ...words(
    'actually alright basically channel course everybody everyone gonna gotta guys hello hey kind kinda literally little look looking lot mean music okay people please pretty right sort stuff subscribe talk talking tell thank thanks think today video wanna watch watching welcome yeah',
  ),
])

/** Never used as tags: they would fit anything. */
export const GENERIC_TAGS: ReadonlySet<string> = words(
  'attachment content data document documents file files image info information misc other page pdf summary text untitled video webpage website youtube',
)
