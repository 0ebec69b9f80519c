/*
 * Builds a SQLite database with an old set of tables and gives functions that fill it. They all
 * write through the one add helper, and a stored time is fixed unless a message brings its own, so
 * the contents are the same in each run. The caller gets the connection as db and has to close it.
 */
import { DatabaseSync } from 'node:sqlite'

export interface OldMessage {
  id: string
  parent?: string
  role?: string
  text: string
  at?: string
  /** Further columns, as they are stored. */
  more?: Record<string, string>
}

const TABLES = `
  CREATE TABLE system_prompts (id INTEGER PRIMARY KEY, act TEXT, prompt TEXT, is_bookmarked INTEGER, created_at TEXT);
  CREATE VIRTUAL TABLE prompts_search USING fts5 (act, prompt);
  CREATE TABLE remote_providers (id INTEGER PRIMARY KEY, provider TEXT, name TEXT, models TEXT);
  CREATE TABLE notes (id TEXT PRIMARY KEY, title TEXT, extras TEXT);
  CREATE TABLE chat_folders (id TEXT PRIMARY KEY, title TEXT, extras TEXT, created_at TEXT);
  CREATE TABLE chat_sessions (id TEXT PRIMARY KEY, folder_id TEXT, title TEXT, splits_order TEXT, created_at TEXT);
  CREATE TABLE chats (id TEXT PRIMARY KEY, chat_session_id TEXT, created_at TEXT);
  CREATE TABLE chat_messages (id TEXT PRIMARY KEY, chat_id TEXT, created_at TEXT, branch_parent_id TEXT, text TEXT, role TEXT, prompt_response_metrics TEXT, real_time_data_sources TEXT, model_name TEXT, attachments TEXT);`

/** A database as version 1 of the program left it. */
export function openOldDatabase(path = ':memory:') {
  const db = new DatabaseSync(path)
  // The statements create without IF NOT EXISTS, so the path must name a database that has none of
  // these tables yet, else this throws.
  db.exec(TABLES)
  // Table and column names go into the SQL as text, while values are bound in the order of the
  // same keys.
  const add = (table: string, values: Record<string, string | number | null>) =>
    db.prepare(`INSERT INTO ${table} (${Object.keys(values).join()}) VALUES (${Object.keys(values).fill('?').join()})`).run(...Object.values(values))

  return {
    db,
    addPrompt: (act: string, prompt: string, isBookmarked = false) => add('system_prompts', { act, prompt, is_bookmarked: Number(isBookmarked), created_at: '2023-04-01 10:00:00' }),
    addProvider: (provider: string, name: string, models: string | null) => add('remote_providers', { provider, name, models }),
    // JSON.stringify drops an undefined prompt, so a folder without one stores an empty
    // model_options object.
    addFolder: (id: string, title: string, systemPrompt?: string) => add('chat_folders', { id, title, extras: JSON.stringify({ model_options: { system_prompt: systemPrompt } }), created_at: '2023-03-01 10:00:00' }),
    addSession(id: string, folderId: string | null, title: string, chats: Record<string, OldMessage[]>) {
      add('chat_sessions', { id, folder_id: folderId, title, splits_order: JSON.stringify(Object.keys(chats)), created_at: '2023-03-02 10:00:00' })
      for (const [chatId, messages] of Object.entries(chats)) {
        add('chats', { id: chatId, chat_session_id: id, created_at: '2023-03-02 10:00:00' })
        // A message with a parent counts as an answer unless a role is given, so a later question
        // needs role "user" beside its parent. The columns in more are spread last and can replace
        // one such as model_name.
        for (const { id, parent = null, role = parent ? 'assistant' : 'user', text, at = '2023-03-02 10:00:00', more } of messages)
          add('chat_messages', { id, chat_id: chatId, created_at: at, branch_parent_id: parent, text, role, model_name: 'openai::gpt-4', ...more })
      }
    },
  }
}
