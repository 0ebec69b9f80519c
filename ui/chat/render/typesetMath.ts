import katex from 'katex'
import 'katex/contrib/mhchem'

/** A label is a name for other places in a document, and is not shown. */
const LABEL = { tokens: [], numArgs: 1 }

/** A formula as HTML with MathML beside it. Throws with a message that says what cannot be read. */
export function typesetMath(formula: string, displayMode: boolean): string {
  // The sizes and the depth that a formula may ask for are bounded: it comes from outside.
  return katex.renderToString(formula, {
    displayMode,
    output: 'htmlAndMathml',
    throwOnError: true,
    strict: 'ignore',
    trust: false,
    maxSize: 50,
    maxExpand: 500,
    macros: { '\\label': LABEL },
  })
}
