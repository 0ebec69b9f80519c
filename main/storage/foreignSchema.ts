import type { DatabaseSync } from 'node:sqlite'

/** Triggers and views run by themselves, at each change or each read. In a file from elsewhere they may never end. */
export function listRunnable(db: DatabaseSync) {
  return db.prepare(`SELECT type, format('"%w"', name) AS name FROM sqlite_schema WHERE type IN ('trigger', 'view')`).all()
}

/** The program makes its own triggers anew when it opens a workspace. */
export function dropRunnable(db: DatabaseSync): void {
  for (const { type, name } of listRunnable(db))
    db.exec(`DROP ${type} IF EXISTS ${name}`)
}

/** Lists show names whole, and with thousands of accents on one letter the page would stand still at each start. */
const LONGEST_NAME = 10_000

/** Call this after `dropRunnable`: a trigger would run with each change. */
export function shortenNames(db: DatabaseSync): void {
  db.exec('PRAGMA foreign_keys = OFF')
  const columns = db.prepare(`
    SELECT format('"%w"', tables.name) AS place, columns.name
    FROM sqlite_schema AS tables, pragma_table_info(tables.name) AS columns
    WHERE tables.type = 'table' AND tables.sql NOT LIKE 'CREATE VIRTUAL%' AND columns.name IN ('name', 'title')`).all()
  for (const { place, name } of columns)
    db.exec(`UPDATE OR IGNORE ${place} SET ${name} = substr(${name}, 1, ${LONGEST_NAME}) WHERE length(${name}) > ${LONGEST_NAME}`)
}

/** Comments, and all that stands in quotes. They are found in one pass, since each may hold the signs of another. SQLite reads on behind "\r": a comment with dashes ends at "\n" alone. */
const COMMENT_OR_QUOTED = /(--[^\n]*|\/\*[\s\S]*?(?:\*\/|$))|'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]/g

/** Rules that compute something. Those after "default" may be plain values, or the time. */
const RULE = /\b(?:check|generated|as)\b|\bdefault\s*(?![\s\w'+.-]|\(\s*(?:current_timestamp|(?:datetime|strftime)\s*\([',\s]*\))\s*\))/i
/** In an index: an expression in place of a column, or a condition for its rows. */
const RULE_OF_INDEX = /\(.*\(|\bwhere\b/is

/** Whether tables or indexes compute something by themselves, at each change or check. None of the program's do, and they cannot be dropped alone. */
export function hasRules(db: DatabaseSync): boolean {
  const entries = db.prepare(`SELECT type, sql FROM sqlite_schema WHERE type IN ('table', 'index') AND sql IS NOT NULL`).all()
  return entries.some(({ type, sql }) => {
    const commands = String(sql).replace(COMMENT_OR_QUOTED, (_, comment?: string) => comment ? ' ' : `''`)
    return RULE.test(commands) || (type === 'index' && RULE_OF_INDEX.test(commands))
  })
}
