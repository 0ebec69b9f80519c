import katex from 'katex'
import 'katex/contrib/mhchem'

/** A label is a name for other places in a document, and is not shown. */
const LABEL = { tokens: [], numArgs: 1 }

/** Signs that mean something in TeX, and in most formulas of models are text: "5 \times $2", "\text{learning_rate}". */
const UNMARKED = /(?<!\\)\$|(?<=\\text\{[^{}$]*)(?<!\\)[_&#]/g

function typeset(formula: string, displayMode: boolean, isMathMl: boolean): string {
  const html = katex.renderToString(formula, {
    displayMode,
    output: isMathMl ? 'mathml' : 'htmlAndMathml',
    throwOnError: true,
    strict: 'ignore',
    trust: false,
    maxSize: 50,
    maxExpand: 500,
    macros: { '\\label': LABEL },
  })
  // Copies tell by this frame that a formula stands on its own line. MathML alone comes without it.
  return isMathMl && displayMode ? `<span class="katex-display">${html}</span>` : html
}

/** A formula as HTML with MathML beside it, or as MathML alone. Throws with a message that says what cannot be read. */
export function typesetMath(formula: string, displayMode: boolean, isMathMl = false): string {
  // Behind a number, "%" is text. For TeX a comment begins there.
  const text = formula.replace(/(?<=\d ?)%(?!\n)/g, String.raw`\%`)
  try {
    return typeset(text, displayMode, isMathMl)
  }
  catch (error) {
    const marked = text.replace(UNMARKED, String.raw`\$&`)
    if (marked === text)
      throw error
    return typeset(marked, displayMode, isMathMl)
  }
}
