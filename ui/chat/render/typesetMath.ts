import katex from 'katex'
import 'katex/contrib/mhchem'

/** A formula as HTML with MathML beside it. Throws with a message that says what cannot be read. */
export function typesetMath(formula: string, displayMode: boolean): string {
  // The sizes and the depth that a formula may ask for are bounded: it comes from outside.
  return katex.renderToString(formula, { displayMode, output: 'htmlAndMathml', throwOnError: true, strict: 'ignore', trust: false, maxSize: 50, maxExpand: 500 })
}
