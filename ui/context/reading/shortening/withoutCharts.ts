/** In letters: longer drawings and programs are left out. */
const LONGEST = 10_000

/** A drawing, or a program with all its data. Short ones may be what the notebook is about, and tables have no other text. */
function isChart(type: string, data: unknown): boolean {
  if (!/^(?:image\/svg|application\/(?:vnd|javascript)|text\/html)/.test(type))
    return false
  const text = JSON.stringify(data)
  return text.length > LONGEST && (type !== 'text/html' || (/<(?:script|iframe)/.test(text) && !text.includes('<table')))
}

/** Leaves out the charts of a Jupyter notebook: one would fill a prompt. */
export function withoutCharts(text: string): string {
  if (!text.includes('"nbformat"'))
    return text
  let hasCharts = false
  try {
    const notebook = JSON.parse(text, (type, data) => {
      if (!isChart(type, data))
        return data
      hasCharts = true
      return '…'
    })
    return hasCharts ? JSON.stringify(notebook, null, 1) : text
  }
  catch {
    // A text that only mentions notebooks.
    return text
  }
}
