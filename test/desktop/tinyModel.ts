/*
 * Writes a complete, very small embedding model by hand, so that no model has to be downloaded.
 * The helpers encode protocol buffer fields from the inside out, and wordTableModel nests them
 * into an ONNX graph with a single Gather step. tinyModelFiles pairs that graph with a tokenizer,
 * and writeTinyModel puts both on disk. A word's place in the vocabulary must equal its row in the
 * table, as the graph does nothing but look up rows by id.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** A field of a protocol buffer: numbers as they are, all else with its length. */
function field(number: number, value: number | string | Uint8Array): Buffer {
  // A number has wire type 0, so the tag is just the field number shifted by three bits.
  if (typeof value === 'number')
    return Buffer.from([...varint(number << 3), ...varint(value)])
  // Wire type 2 puts the byte count before the content. Field 1 with "table" gives the tag 1 << 3
  // | 2 = 10, then 5, then the five letters. The count is taken from the bytes, since a text may
  // have fewer characters than bytes.
  const bytes = Buffer.from(value)
  return Buffer.concat([Buffer.from([...varint(number << 3 | 2), ...varint(bytes.length)]), bytes])
}

/**
 * Seven bits go into each byte, lowest first, and the high bit says that more follow. 300 gives
 * 300 & 127 | 128 = 172 and then 300 >>> 7 = 2, so [172, 2].
 */
const varint = (value: number): number[] => value < 128 ? [value] : [value & 127 | 128, ...varint(value >>> 7)]
const message = (...fields: Buffer[]) => Buffer.concat(fields)

const FLOAT = 1
const INT64 = 7

function tensorInfo(name: string, type: number, shape: (string | number)[]): Buffer {
  // A named dimension such as "batch" can have any size and goes into field 2, a fixed one into
  // field 1.
  const dimensions = shape.map(size => field(1, field(typeof size === 'string' ? 2 : 1, size)))
  return message(field(1, name), field(2, field(1, message(field(1, type), field(2, message(...dimensions))))))
}

/** Looks up each word's row of a table. */
function wordTableModel(rows: number[][]): Uint8Array {
  // The first row sets the width for the whole table, so the rows must all be equally long and
  // there must be at least one.
  const width = rows[0]!.length
  const table = message(field(1, rows.length), field(1, width), field(2, FLOAT), field(8, 'table'), field(9, new Uint8Array(Float32Array.from(rows.flat()).buffer)))
  const graph = message(
    field(1, message(field(1, 'table'), field(1, 'input_ids'), field(2, 'last_hidden_state'), field(4, 'Gather'))),
    field(2, 'words'),
    field(5, table),
    field(11, tensorInfo('input_ids', INT64, ['batch', 'length'])),
    field(11, tensorInfo('attention_mask', INT64, ['batch', 'length'])),
    field(12, tensorInfo('last_hidden_state', FLOAT, ['batch', 'length', width])),
  )
  return message(field(1, 8), field(7, graph), field(8, message(field(1, ''), field(2, 17))))
}

/** The files of a model whose embedding of a text is the mean of its words' rows. */
export function tinyModelFiles(words: Record<string, number[]>): Record<string, string | Uint8Array> {
  const width = Object.values(words)[0]!.length
  const rowOf = (value: number) => [...new Float32Array(width).fill(value)]
  // The two special tokens take ids 0 and 1, so the first word has id 2. The rows below are put
  // together in the same order: zeros, the row for unknown words, then the words' own.
  const vocabulary = ['[PAD]', '[UNK]', ...Object.keys(words)]
  return {
    'config.json': JSON.stringify({ model_type: 'bert', architectures: ['BertModel'] }),
    'tokenizer_config.json': JSON.stringify({ tokenizer_class: 'BertTokenizer', pad_token: '[PAD]', unk_token: '[UNK]', model_max_length: 64 }),
    'tokenizer.json': JSON.stringify({
      version: '1.0',
      truncation: null,
      padding: null,
      added_tokens: [],
      normalizer: { type: 'Lowercase' },
      pre_tokenizer: { type: 'Whitespace' },
      post_processor: null,
      decoder: null,
      model: { type: 'WordPiece', unk_token: '[UNK]', continuing_subword_prefix: '##', max_input_chars_per_word: 100, vocab: Object.fromEntries(vocabulary.map((word, id) => [word, id])) },
    }),
    'onnx/model.onnx': wordTableModel([rowOf(0), rowOf(0.01), ...Object.values(words)]),
  }
}

export function writeTinyModel(folder: string, words: Record<string, number[]>): void {
  for (const [name, content] of Object.entries(tinyModelFiles(words))) {
    // One name contains a folder, "onnx/model.onnx", so the parent is created for each file.
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content)
  }
}
