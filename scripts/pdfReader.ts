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

/** Fonts in data sheets of onsemi that only number their signs, as "C0118" for "≤", each in its own way. */
const NUMBERED_SIGNS = {
  InterleafMathBT: { 41: '+', 42: '−', 43: '=', 64: '·', 91: '≈', 93: '≃', 117: '>', 118: '≤', 119: '≥', 179: '→', 324: '/', 417: '≫', 466: '(', 467: ')' },
  InterleafMathA: { 2: '×' },
  InterleafSymbols: { 71: '▪', 95: '°', 116: '™' },
  PSOspsbsymbbb: { 53: '°' },
}

/** What the package's own text has otherwise: the patterns of what goes, each with what takes its place. */
const CHANGES: [RegExp, string][] = [
  // Slanted letters are not turned.
  [/(currentTransform\[0\] && currentTransform\[1\] === 0) && currentTransform\[2\] === 0/, '$1'],
  // LibreOffice leaves gaps for the letters that a font lacks, and writes them behind the line.
  [/(?=const textRiseDelta = textState\.textRise - textContentItem\.prevTextRise;)/, `
      if (self.hasGaps && advanceX > textContentItem.trackingSpaceMin * (shouldAddWhitepsace() ? 4 : 1)) {
        flushTextContentItem()
        resetLastChars()
        return true
      }
      `],
  // Spaced words are no single letters.
  [/const advanceX = \(posX - lastPosX\) \/ textContentItem\.textAdvanceScale/, `
      const spacing = (textContentItem.spacing ?? 0) * textState.fontSize
      textContentItem.width += spacing
      $& - spacing`],
  [/textChunk\.prevTransform = getCurrentTextTransform\(\);/, '$& textChunk.spacing = preprocessor.spacing;'],
  [/let unicode = glyphsUnicodeMap\[glyphName\]/, '$& ?? numberedSign(properties.name, glyphName)'],
]

/**
 * Stands behind the package's own text. A sign has the letters that the file names for it, is as wide as its font has it, and stands where it is
 * drawn. If an update of the package takes these functions away, no PDF can be read, and tests tell.
 */
const taught = String.raw`
// Where a file says what some signs of a font mean, the package asks for no names: the others are then read by the names within the font.
Object.assign(getGlyphsUnicode(), ${JSON.stringify(numbers)})
const numberedSigns = ${JSON.stringify(NUMBERED_SIGNS)}
numberedSigns.IntDutch801G = SymbolSetEncoding.map(name => name && String.fromCharCode(getGlyphsUnicode()[name]))
const numberedSign = (font, name) => numberedSigns[font.replace(/^.*\+|-.*$/g, '')]?.[Number(name.slice(1))]?.codePointAt(0)

const takeNames = adjustType1ToUnicode
adjustType1ToUnicode = (font, names) => {
  takeNames(font, names)
  if (font.hasIncludedToUnicodeMap)
    takeNames({ ...font, hasIncludedToUnicodeMap: false, toUnicode: { amend: signs => font.fallbackToUnicode ??= signs } }, names)
}

// The package turns the letters of a whole line around, also those of one sign, such as "لا". And it takes each mark for one without a width:
// what follows in the line would stand too far left. Behind a text without any width the package has a blank.
fonts_Glyph = class extends fonts_Glyph {
  constructor(...facts) {
    super(...facts)
    this.unicode = bidi(normalizeUnicode(this.unicode)).str
    if (/[[\p{L}&&\p{Script=Arabic}]\u200C]/v.test(this.unicode))
      this.width ||= 1
  }
  get category() {
    return getCharUnicodeCategory(this.width && /^[\p{M}\u200C\u200D]+$/u.test(this.unicode) ? '-' : this.unicode)
  }
}

// The level lines of a page: some of them cross out words. A page with more shapes is a drawing.
const MOST_SHAPES = 3000
const gatherLines = ({ drawn, state }, fn, args) => {
  const { shapes } = drawn
  if (fn === OPS.setLineWidth) {
    state.pen = args[0]
  }
  else if (fn >= OPS.moveTo && fn < OPS.stroke) {
    if (fn === OPS.moveTo || fn === OPS.rectangle) {
      shapes.push(BBOX_INIT.slice())
      drawn.shapeCount++
    }
    const corners = fn === OPS.rectangle ? [args[0], args[1], args[0] + args[2], args[1] + args[3]] : args
    for (let index = 0; index < corners.length; index += 2)
      Util.pointBoundingBox(corners[index], corners[index + 1], shapes.at(-1) ?? [])
  }
  else if (fn >= OPS.stroke && fn <= OPS.endPath) {
    for (const shape of fn === OPS.endPath ? [] : shapes) {
      const box = BBOX_INIT.slice()
      Util.axialAlignedBoundingBox(shape, state.ctm, box)
      const [left, bottom, right, top] = box
      const pen = fn === OPS.fill || fn === OPS.eoFill ? 0 : (state.pen ?? 1) * Math.hypot(state.ctm[1], state.ctm[3])
      if (right - left > 2 * (top - bottom))
        drawn.lines.push({ left, right, height: (bottom + top) / 2, thickness: top - bottom + pen })
    }
    shapes.length = 0
  }
  if (drawn.shapeCount > MOST_SHAPES)
    drawn.lines = undefined
}

// The distance by which all letters of a text are set apart, in sizes of a letter.
const spacingOf = (parts) => {
  const gaps = parts.flatMap(part => typeof part === 'number' ? -part / 1000 : Array(Math.max(0, part.length - 1)).fill(0)).sort((a, b) => a - b)
  // Blanks are wider in justified lines.
  const [low, usual, high] = [1, 4, 5].map(eighth => gaps[Math.floor(gaps.length * eighth / 8)])
  return gaps.length > 2 && low > 0.03 && high < 0.6 && high - low < 0.1 ? usual : 0
}

// Some signs have no letters of their own: the file says beside a group of signs what the group means. Its marks are passed over, since each
// mark ends a text.
const { read } = EvaluatorPreprocessor.prototype
let meant
EvaluatorPreprocessor.prototype.read = function (operation) {
  const marks = this.marks ??= []
  for (;;) {
    meant = marks.at(-1)
    if (!read.call(this, operation))
      return false
    const { fn, args } = operation
    // Letters that a font lacks leave such gaps, too: another text between the same marks of the file fills them.
    if (fn === OPS.beginText)
      this.isFirstText = true
    const isAlone = this.isFirstText && this.parser.buf1?.cmd === 'ET'
    this.spacing = this.stateManager.hasGaps && fn === OPS.showSpacedText && isAlone ? spacingOf(args[0]) : 0
    this.isFirstText &&= fn !== OPS.showText && fn !== OPS.showSpacedText
    if (this.stateManager.drawn?.lines)
      gatherLines(this.stateManager, fn, args)
    if (fn === OPS.beginMarkedContent || fn === OPS.beginMarkedContentProps) {
      const said = args[1] instanceof Dict && args[1].get('ActualText')
      const text = typeof said === 'string' ? stringToPDFString(said) : ''
      marks.push(/[[\p{L}\p{M}\p{Nd}\u200C]--[0-9]]/v.test(text) ? { text } : meant)
      if (marks.at(-1) === meant)
        return true
    }
    else if (fn === OPS.endMarkedContent) {
      marks.pop()
      if (marks.at(-1) === meant)
        return true
      if (meant.text && meant.chars) {
        // No sign of the group has a width. One without a width gets the letters.
        operation.fn = OPS.showText
        operation.args = [meant.chars]
        meant.isEnd = true
        return true
      }
    }
    else {
      return true
    }
    operation.args = []
  }
}

const withLetters = (sign, letters, width = sign.width) =>
  new fonts_Glyph(true, sign.originalCharCode, sign.fontChar, letters, sign.accent, width, sign.vmetric, sign.operatorListId, false, sign.isInFont)

const { charsToGlyphs } = Font.prototype
Font.prototype.charsToGlyphs = function (chars) {
  const signs = charsToGlyphs.call(this, chars)
  // The sign that parts the halves of "می‌شود" is often drawn as a blank, and the next letter over this blank.
  if (!meant)
    return signs.flatMap(sign => sign.unicode === '\u200C' && sign.width > 1 ? [withLetters(sign, '\u200C', 1), withLetters(sign, ' ', sign.width - 1)] : sign)
  // The first sign of a group that has a width gets its letters.
  meant.chars = chars
  return (meant.isEnd ? signs.slice(0, 1) : signs.filter(({ width }) => width)).map((sign) => {
    const { text } = meant
    meant.text = ''
    return withLetters(sign, text, text === '\u200C' ? 0 : sign.width)
  })
}

const { getTextContent } = PartialEvaluator.prototype
PartialEvaluator.prototype.getTextContent = async function (options) {
  const producer = this.xref.trailer?.get('Info')?.get?.('Producer')
  this.hasGaps = typeof producer === 'string' && stringToPDFString(producer).includes('LibreOffice')
  // A drawing within a page, such as a logo, is read like a page of its own.
  const isPage = !this.drawn
  const drawn = this.drawn ??= { lines: [], shapes: [], shapeCount: 0 }
  Object.assign(options.stateManager ??= new StateManager(new TextState()), { drawn, hasGaps: this.hasGaps })
  await getTextContent.call(this, options)
  if (isPage && drawn.lines?.length)
    options.sink?.enqueue({ items: [{ lines: drawn.lines }], styles: {} }, 1)
}`

function readReader(): string {
  const own = readFileSync(new URL(import.meta.resolve(READER)), 'utf8')
  return CHANGES.reduce((text, [old, changed]) => text.replace(old, changed), own) + taught
}

/** Teaches the reader of PDFs what its package does not know. */
export const pdfReader: Plugin = {
  name: 'pdf-reader',
  enforce: 'pre',
  resolveId: id => id === READER ? `\0${READER}` : undefined,
  load: id => id === `\0${READER}` ? readReader() : undefined,
}
