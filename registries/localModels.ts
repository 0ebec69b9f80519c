/** Models that run on the user's own machine, as the catalogue's server lists them too. Sizes that are not certain are left out. */

const gguf = (repository: string, file: string, quantization: string, projector?: string) => ({ runtime: 'llamacpp', repository, file, quantization, ...projector ? { projector } : {} })
/**
 * Takes only the part of the repository name after the slash, because the owner is added here:
 * 'Qwen3-4B-4bit' becomes 'mlx-community/Qwen3-4B-4bit', and a full name would get the owner
 * twice. The quantization is fixed, so pass only repositories whose weights have four bits, as the
 * names ending in -4bit below do; another size would be listed under the wrong label. There is no
 * file field as in gguf, since an MLX model is loaded from a whole repository and not from one
 * file.
 */
const mlx = (repository: string) => ({ runtime: 'mlx', repository: `mlx-community/${repository}`, quantization: '4-bit' })
/**
 * Needs only the library name, because Ollama finds the files and the quantization by itself. The
 * part after the colon picks the variant: 'qwen3:4b' and 'qwen3:1.7b' are different downloads, and
 * a name without a tag, such as 'bge-m3', means the tag latest. The models below that also appear
 * in modelStrengths.ts carry the same string there as their local name, for example 'gemma3:4b',
 * so change a tag in both places. The runtime field is what tells the results of the three helpers
 * apart.
 */
const ollama = (model: string) => ({ runtime: 'ollama', model })

/**
 * Collections point to models by id and not by Ollama name: the vision collection says
 * 'gemma-3-4b', while the install says 'gemma3:4b'. These are plain strings, so after renaming or
 * removing a model, correct the collections by hand. A model may stand in several collections, as
 * 'gemma-4-e2b' does. Readers must expect parameters and context to be absent; context counts
 * tokens, so 32768 is 32 times 1024. A GGUF install of a model that reads images also names a
 * projector file, because llama.cpp keeps the image part apart from the language model; the
 * text-only 'gemma-3-1b' has none.
 */
export const localModels = {
  generated_at: '2026-10-10T00:00:00Z',
  models: [
    { id: 'gemma-4-e2b', name: 'Gemma 4 E2B', summary: 'A small model that also reads images.', capabilities: ['chat', 'vision'], publisher: 'Google', installs: [ollama('gemma4:e2b')] },
    { id: 'qwen3-4b', name: 'Qwen3 4B', summary: 'Thinks before it answers, and calls tools.', capabilities: ['chat', 'reasoning', 'tools'], parameters: '4B', publisher: 'Qwen', installs: [ollama('qwen3:4b'), gguf('Qwen/Qwen3-4B-GGUF', 'Qwen3-4B-Q4_K_M.gguf', 'Q4_K_M'), mlx('Qwen3-4B-4bit')] },
    { id: 'qwen3-1.7b', name: 'Qwen3 1.7B', summary: 'For machines with little memory.', capabilities: ['chat', 'reasoning', 'tools'], parameters: '1.7B', publisher: 'Qwen', installs: [ollama('qwen3:1.7b'), gguf('Qwen/Qwen3-1.7B-GGUF', 'Qwen3-1.7B-Q8_0.gguf', 'Q8_0'), mlx('Qwen3-1.7B-4bit')] },
    { id: 'gemma-3-1b', name: 'Gemma 3 1B', summary: 'Answers quickly on any machine.', capabilities: ['chat'], parameters: '1B', context: 32768, publisher: 'Google', installs: [ollama('gemma3:1b'), gguf('ggml-org/gemma-3-1b-it-GGUF', 'gemma-3-1b-it-Q4_K_M.gguf', 'Q4_K_M'), mlx('gemma-3-1b-it-4bit')] },
    { id: 'gemma-3-4b', name: 'Gemma 3 4B', summary: 'Describes images and screenshots.', capabilities: ['chat', 'vision'], parameters: '4B', context: 131072, publisher: 'Google', installs: [ollama('gemma3:4b'), gguf('ggml-org/gemma-3-4b-it-GGUF', 'gemma-3-4b-it-Q4_K_M.gguf', 'Q4_K_M', 'mmproj-model-f16.gguf'), mlx('gemma-3-4b-it-4bit')] },
    { id: 'gemma-3-27b', name: 'Gemma 3 27B', summary: 'Reads images closely; needs a large graphics card.', capabilities: ['chat', 'vision'], parameters: '27B', context: 131072, publisher: 'Google', installs: [ollama('gemma3:27b'), gguf('ggml-org/gemma-3-27b-it-GGUF', 'gemma-3-27b-it-Q4_K_M.gguf', 'Q4_K_M', 'mmproj-model-f16.gguf'), mlx('gemma-3-27b-it-4bit')] },
    { id: 'qwen3-vl-4b', name: 'Qwen3-VL 4B', summary: 'Works with images and documents.', capabilities: ['chat', 'vision', 'tools'], parameters: '4B', publisher: 'Qwen', installs: [ollama('qwen3-vl:4b')] },
    { id: 'llama-4-scout-17b', name: 'Llama 4 Scout', summary: 'A large model of many experts that reads images.', capabilities: ['chat', 'vision', 'tools'], parameters: '109B, 17B active', publisher: 'Meta', installs: [ollama('llama4:scout')] },
    { id: 'devstral-24b', name: 'Devstral 24B', summary: 'Made for coding agents.', capabilities: ['chat', 'code', 'tools'], parameters: '24B', context: 131072, publisher: 'Mistral AI', installs: [ollama('devstral:24b')] },
    { id: 'qwen3-coder-30b', name: 'Qwen3 Coder 30B', summary: 'Writes and changes code over many files.', capabilities: ['chat', 'code', 'tools'], parameters: '30B, 3B active', context: 262144, publisher: 'Qwen', installs: [ollama('qwen3-coder:30b'), mlx('Qwen3-Coder-30B-A3B-Instruct-4bit')] },
    { id: 'codestral-22b', name: 'Codestral 22B', summary: 'Completes code in many languages.', capabilities: ['chat', 'code'], parameters: '22B', context: 32768, publisher: 'Mistral AI', installs: [ollama('codestral:22b'), gguf('bartowski/Codestral-22B-v0.1-GGUF', 'Codestral-22B-v0.1-Q4_K_M.gguf', 'Q4_K_M')] },
    { id: 'qwen2.5-coder-7b', name: 'Qwen2.5 Coder 7B', summary: 'Good code on an ordinary machine.', capabilities: ['chat', 'code', 'tools'], parameters: '7B', context: 32768, publisher: 'Qwen', installs: [ollama('qwen2.5-coder:7b'), gguf('Qwen/Qwen2.5-Coder-7B-Instruct-GGUF', 'qwen2.5-coder-7b-instruct-q4_k_m.gguf', 'Q4_K_M'), mlx('Qwen2.5-Coder-7B-Instruct-4bit')] },
    { id: 'code-llama-7b', name: 'Code Llama 7B', summary: 'Writes and explains code.', capabilities: ['chat', 'code'], parameters: '7B', context: 16384, publisher: 'Meta', installs: [ollama('codellama:7b'), gguf('TheBloke/CodeLlama-7B-Instruct-GGUF', 'codellama-7b-instruct.Q4_K_M.gguf', 'Q4_K_M')] },
    { id: 'bge-m3', name: 'BGE-M3', summary: 'Searches texts in many languages.', capabilities: ['embeddings'], context: 8192, publisher: 'BAAI', installs: [ollama('bge-m3')] },
    { id: 'embedding-gemma', name: 'EmbeddingGemma', summary: 'Small and fast, for search on the own machine.', capabilities: ['embeddings'], parameters: '300M', context: 2048, publisher: 'Google', installs: [ollama('embeddinggemma')] },
    { id: 'nomic-embed-text', name: 'Nomic Embed Text', summary: 'Searches long texts.', capabilities: ['embeddings'], parameters: '137M', publisher: 'Nomic AI', installs: [ollama('nomic-embed-text'), gguf('nomic-ai/nomic-embed-text-v1.5-GGUF', 'nomic-embed-text-v1.5.Q4_K_M.gguf', 'Q4_K_M')] },
    { id: 'mxbai-embed-large', name: 'Mxbai Embed Large', summary: 'Searches English texts precisely.', capabilities: ['embeddings'], parameters: '335M', context: 512, publisher: 'Mixedbread', installs: [ollama('mxbai-embed-large')] },
    { id: 'snowflake-arctic-embed', name: 'Snowflake Arctic Embed', summary: 'Finds passages in large collections.', capabilities: ['embeddings'], publisher: 'Snowflake', installs: [ollama('snowflake-arctic-embed')] },
  ],
  collections: [
    { id: 'start-here', title: 'Start here', description: 'Compact models to try first.', models: ['gemma-4-e2b', 'qwen3-4b', 'qwen3-1.7b', 'gemma-3-1b'] },
    { id: 'coding', title: 'Coding', description: 'Models for writing and understanding code.', models: ['devstral-24b', 'qwen3-coder-30b', 'codestral-22b', 'qwen2.5-coder-7b', 'code-llama-7b'] },
    { id: 'vision', title: 'Vision', description: 'Work with images and screenshots.', models: ['gemma-4-e2b', 'qwen3-vl-4b', 'llama-4-scout-17b', 'gemma-3-4b', 'gemma-3-27b'] },
    { id: 'embeddings', title: 'Search & retrieval', description: 'Embedding models for Knowledge Stacks and semantic search.', models: ['bge-m3', 'embedding-gemma', 'nomic-embed-text', 'mxbai-embed-large', 'snowflake-arctic-embed'] },
  ],
}
