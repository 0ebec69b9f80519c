import type { DatabaseSync } from 'node:sqlite'

/** Triggers and views run by themselves, at each change or each read. In a file from elsewhere they may never end. */
export function listRunnable(db: DatabaseSync) {
  return db.prepare(`SELECT type FROM sqlite_schema WHERE type IN ('trigger', 'view')`).all()
}

/** The program makes its own triggers anew when it opens a workspace. */
export function dropRunnable(db: DatabaseSync): void {
  // "DROP" would keep views that are named like a part of SQLite's own.
  db.enableDefensive(false)
  db.exec(`PRAGMA writable_schema = ON; DELETE FROM sqlite_schema WHERE type IN ('trigger', 'view'); PRAGMA writable_schema = RESET`)
  db.enableDefensive(true)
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
const COMMENT_OR_QUOTED = /(--[^\n]*|\/\*[\s\S]*?(?:\*\/|$))|'[^']*'?|"[^"]*"?|`[^`]*`?|\[[^\]]*\]?/g

/** Rules that compute something, and conditions of indexes. Rules after "default" may be plain values, or the time. */
const RULE = /\b(?:check|generated|as|where)\b|\bdefault\s*(?![\s\w'+.-]|\(\s*(?:current_timestamp|(?:datetime|strftime)\s*\([',\s]*\))\s*\))/i

/** Whether tables or indexes compute something by themselves, at each change or check. None of the program's do, and they cannot be dropped alone. */
export function hasRules(db: DatabaseSync): boolean {
  // In a file made by hand, SQLite also takes the type "TABLE", and commands that are stored as bytes. No table needs a million letters.
  const entries = db.prepare(`
    SELECT type, format('"%w"', name) AS name, iif(typeof(sql) = 'text' AND octet_length(sql) < 1e6, sql, NULL) AS sql
    FROM sqlite_schema WHERE type NOT IN ('trigger', 'view') AND sql IS NOT NULL`).all()
  return entries.some(({ type, name, sql }) =>
    !['table', 'index'].includes(String(type))
    || sql === null
    || RULE.test(String(sql).replace(COMMENT_OR_QUOTED, (_, comment?: string) => comment ? ' ' : `''`))
    // An expression is a column without a number of its own.
    || (type === 'index' && db.prepare(`PRAGMA index_xinfo(${name})`).all().some(({ cid }) => cid === -2)))
}
