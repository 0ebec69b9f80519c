import type { Plugin } from 'vite'
import { readFileSync } from 'node:fs'

/** The half of the PDF package that reads. */
const READER = 'pdfjs-dist/build/pdf.worker.mjs'

/** How fonts of TeX name their signs, each name followed by its sign. The package knows none of these names, or only a place of their own for it. */
const SIGNS = `
suppress \u0335 epsilon1 ϵ pi1 ϖ rho1 ϱ triangleright ▷ triangleleft ◁ star ⋆ flat ♭ natural ♮ sharp ♯ slurbelow ⌣ slurabove ⌢ lscript ℓ diamondmath ⋄
circleminus ⊖ circledivide ⊘ circledot ⊙ equivasymptotic ≍ precedesequal ⪯ followsequal ⪰ lessmuch ≪ greatermuch ≫ follows ≻ similarequal ≃ owner ∋
triangle △ triangleinv ▽ negationslash \u0338 mapsto | Rfractur ℜ Ifractur ℑ latticetop ⊤ unionmulti ⊎ turnstileleft ⊢ turnstileright ⊣ floorleft ⌊
floorright ⌋ ceilingleft ⌈ ceilingright ⌉ arrowbothv ↕ arrowdblbothv ⇕ wreathproduct ≀ coproduct ⨿ unionsq ⊔ intersectionsq ⊓ subsetsqequal ⊑
supersetsqequal ⊒ visiblespace ␣ squaredot ⊡ squareplus ⊞ squaremultiply ⊠ square □ squaresolid ■ squaresmallsolid ▪ diamondsolid ♦ clockwise ⟳
anticlockwise ⟲ harpoonleftright ⇌ harpoonrightleft ⇋ squareminus ⊟ forces ⊩ forcesbar ⊪ satisfies ⊨ dblarrowheadright ↠ dblarrowheadleft ↞
dblarrowup ⇈ dblarrowdwn ⇊ harpoonupright ↾ harpoondownright ⇂ harpoonupleft ↿ harpoondownleft ⇃ arrowtailright ↣ arrowtailleft ↢ arrowparrleftright ⇆
arrowparrrightleft ⇄ shiftleft ↰ shiftright ↱ squiggleright ⇝ squiggleleftright ↭ curlyleft ↫ curlyright ↬ circleequal ≗ followsorequal ≿
greaterorsimilar ≳ greaterorapproxeql ⪆ multimap ⊸ equalsdots ≑ defines ≜ precedesorequal ≾ lessorsimilar ≲ lessorapproxeql ⪅ equalorless ⪕
equalorgreater ⪖ equalorprecedes ⋞ equalorfollows ⋟ precedesorcurly ≼ lessdblequal ≦ lessorequalslant ⩽ primereverse ‵ axisshort - equaldotrightleft ≓
equaldotleftright ≒ followsorcurly ≽ greaterdblequal ≧ greaterorequalslant ⩾ squareimage ⊏ squareoriginal ⊐ trianglerightequal ⊵ triangleleftequal ⊴
between ≬ triangledownsld ▼ trianglerightsld ▶ triangleleftsld ◀ arrowaxisright → arrowaxisleft ← trianglesolid ▲ ringinequal ≖ lessequalgreater ⋚
greaterlessequal ⋛ lessdbleqlgreater ⪋ greaterdbleqlless ⪌ Yen ¥ arrowtripleright ⇛ arrowtripleleft ⇚ check ✓ orunderscore ⊻ nand ⊼ perpcorrespond ⩞
measuredangle ∡ sphericalangle ∢ smile ⌣ frown ⌢ subsetdbl ⋐ supersetdbl ⋑ uniondbl ⋓ intersectiondbl ⋒ uprise ⋏ downfall ⋎ multiopenleft ⋋
multiopenright ⋌ subsetdblequal ⫅ supersetdblequal ⫆ difference ≏ geomequivalent ≎ rightanglenw ⌜ rightanglene ⌝ circleR ® circleS Ⓢ fork ⋔ dotplus ∔
revsimilar ∽ revasymptequal ⋍ rightanglesw ⌞ rightanglese ⌟ maltesecross ✠ complement ∁ circlering ⊚ circleasterisk ⊛ lessornotequal ≨
greaterornotequal ≩ notlessequal ≰ notgreaterequal ≱ notfollows ⊁ lessornotdbleql ≨ greaterornotdbleql ≩ notlessorslnteql ≰ notgreaterorslnteql ≱
lessnotequal ⪇ greaternotequal ⪈ notprecedesoreql ⋠ notfollowsoreql ⋡ precedeornoteqvlnt ⋨ followornoteqvlnt ⋩ lessornotsimilar ⋦
greaterornotsimilar ⋧ notlessdblequal ≰ notgreaterdblequal ≱ precedenotslnteql ⪵ follownotslnteql ⪶ precedenotdbleqv ⪹ follownotdbleqv ⪺
lessnotdblequal ⪉ greaternotdblequal ⪊ notsimilar ≁ notapproxequal ≇ upslope ⧸ downslope ⧹ notsubsetoreql ⊊ notsupersetoreql ⊋ notsubsetordbleql ⊈
notsupersetordbleql ⊉ subsetornotdbleql ⫋ supersetornotdbleql ⫌ subsetornoteql ⊊ supersetornoteql ⊋ subsetnoteql ⊊ supersetnoteql ⊋ notsubseteql ⊈
notsuperseteql ⊉ notbar ∤ notshortbar ∤ notshortparallel ∦ notturnstile ⊬ notforces ⊮ notsatisfies ⊭ notforcesextra ⊯ nottriangeqlright ⋭
nottriangeqlleft ⋬ nottriangleleft ⋪ nottriangleright ⋫ notarrowleft ↚ notarrowright ↛ notdblarrowleft ⇍ notdblarrowright ⇏ notdblarrowboth ⇎
notarrowboth ↮ dividemultiply ⋇ notexistential ∄ Finv Ⅎ Gmir ⅁ Omegainv ℧ equalorsimilar ≂ beth ℶ daleth ℸ lessdot ⋖ greaterdot ⋗ multicloseleft ⋉
multicloseright ⋊ barshort ∣ parallelshort ∥ integerdivide ∖ approxorequal ≊ archleftdown ↶ archrightdown ↷ epsiloninv ϶ nequal ≠ nequivalence ≢
nelement ∉ nowner ∌ nsimilar ≁ nsimilarequal ≄ napproxequal ≉ npropersubset ⊄ npropersuperset ⊅ nparallel ∦ simequal ≃ colonequal ≔ dotlessj ȷ
zerooldstyle 0 oneoldstyle 1 twooldstyle 2 threeoldstyle 3 fouroldstyle 4 fiveoldstyle 5 sixoldstyle 6 sevenoldstyle 7 eightoldstyle 8 nineoldstyle 9
`

const names = SIGNS.trim().split(/\s+/)
const numbers = Object.fromEntries(names.flatMap((name, index) => index % 2 === 0 ? [[name, names[index + 1]!.codePointAt(0)]] : []))

/**
 * Stands behind the package's own text. Where a file says what some signs of a font mean, the package asks for no names:
 * the others are then read by the names within the font. And it takes the stroke of "ł" for a mark without a width: what follows in the line
 * would stand too far left. If an update of the package takes these functions away, no PDF can be read, and tests tell.
 */
const taught = `
Object.assign(getGlyphsUnicode(), ${JSON.stringify(numbers)})
const takeNames = adjustType1ToUnicode
adjustType1ToUnicode = (font, names) => {
  takeNames(font, names)
  if (font.hasIncludedToUnicodeMap)
    takeNames({ ...font, hasIncludedToUnicodeMap: false, toUnicode: { amend: signs => font.fallbackToUnicode ??= signs } }, names)
}
const categoryOf = getCharUnicodeCategory
getCharUnicodeCategory = sign => categoryOf(sign === '\u0335' ? '-' : sign)`

/** Teaches the reader of PDFs the signs of TeX. Without the names "≪" would be the letter that has its number in the font. */
export const signsOfTex: Plugin = {
  name: 'signs-of-tex',
  enforce: 'pre',
  resolveId: id => id === READER ? `\0${READER}` : undefined,
  load: id => id === `\0${READER}` ? readFileSync(new URL(import.meta.resolve(READER)), 'utf8') + taught : undefined,
}
