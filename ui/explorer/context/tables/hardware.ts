/**
 * Offers ready-made memory sizes and finds the entry that a given set of numbers belongs to. The
 * search compares both sizes and the unified flag exactly, runs from the top of the list and hands
 * back the table's own object, not a copy. Sizes that fit no entry give undefined. In the entries
 * with unified memory both sizes are the same number, because they describe one pool, so adding
 * them would count it twice.
 */
export interface ExplorerHardware {
  vramGB: number
  ramGB: number
  /** One pool for processor and graphics. */
  isUnifiedMemory: boolean
}

/**
 * The `key` identifies an entry for code that applies it, while `name` is for the reader. Two
 * entries may share their sizes, so the sizes alone do not identify one.
 */
export interface HardwarePreset extends ExplorerHardware { key: string, name: string }

/**
 * The order matters where sizes repeat: 24 and 64 without unified memory stand under both
 * 'rtx4090' and 'a10', and a search by numbers stops at 'rtx4090'. Moving entries changes which
 * name such a search gives.
 */
export const EXPLORER_HARDWARE_PRESETS: HardwarePreset[] = [
  { key: 'rtx2060', name: 'RTX 2060 6GB', vramGB: 6, ramGB: 16, isUnifiedMemory: false },
  { key: 'rtx3060', name: 'RTX 3060 12GB', vramGB: 12, ramGB: 32, isUnifiedMemory: false },
  { key: 'rtx4070', name: 'RTX 4070 12GB', vramGB: 12, ramGB: 32, isUnifiedMemory: false },
  { key: 'rtx4080', name: 'RTX 4080 16GB', vramGB: 16, ramGB: 64, isUnifiedMemory: false },
  { key: 'rtx4090', name: 'RTX 4090 24GB', vramGB: 24, ramGB: 64, isUnifiedMemory: false },
  { key: 'rtx5090', name: 'RTX 5090 32GB', vramGB: 32, ramGB: 96, isUnifiedMemory: false },
  { key: 'm1', name: 'Apple M1 16GB (unified)', vramGB: 16, ramGB: 16, isUnifiedMemory: true },
  { key: 'm2', name: 'Apple M2 16GB (unified)', vramGB: 16, ramGB: 16, isUnifiedMemory: true },
  { key: 'm3pro', name: 'Apple M3 Pro 18GB (unified)', vramGB: 18, ramGB: 18, isUnifiedMemory: true },
  { key: 'm3max', name: 'Apple M3 Max 48GB (unified)', vramGB: 48, ramGB: 48, isUnifiedMemory: true },
  { key: 'm2max', name: 'Apple M2 Max 96GB (unified)', vramGB: 96, ramGB: 96, isUnifiedMemory: true },
  { key: 'pelwin', name: 'Pelwin (RTX 2000 Ada)', vramGB: 16, ramGB: 15, isUnifiedMemory: false },
  { key: 'corva', name: 'Corva (RTX 4000 Ada)', vramGB: 20, ramGB: 50, isUnifiedMemory: false },
  { key: 'tessil', name: 'Tessil (L4)', vramGB: 24, ramGB: 55, isUnifiedMemory: false },
  { key: 'brenna', name: 'Brenna (RTX 4090)', vramGB: 24, ramGB: 31, isUnifiedMemory: false },
  { key: 'virel', name: 'Virel (RTX 5090)', vramGB: 32, ramGB: 92, isUnifiedMemory: false },
  { key: 'ondra', name: 'Ondra (A40)', vramGB: 48, ramGB: 50, isUnifiedMemory: false },
  { key: 'kirra', name: 'Kirra (L40S)', vramGB: 48, ramGB: 94, isUnifiedMemory: false },
  { key: 'halvi', name: 'Halvi (RTX 6000 Ada)', vramGB: 48, ramGB: 62, isUnifiedMemory: false },
  { key: 'meltor', name: 'Meltor (L40)', vramGB: 48, ramGB: 250, isUnifiedMemory: false },
  { key: 'yarrin', name: 'Yarrin (H100 PCIe)', vramGB: 80, ramGB: 176, isUnifiedMemory: false },
  { key: 'dolvek', name: 'Dolvek (H100 SXM)', vramGB: 80, ramGB: 172, isUnifiedMemory: false },
  { key: 'ustel', name: 'Ustel (H100 NVL)', vramGB: 94, ramGB: 94, isUnifiedMemory: false },
  { key: 'pramo', name: 'Pramo (H200 SXM)', vramGB: 141, ramGB: 188, isUnifiedMemory: false },
  { key: 'nimbra', name: 'Nimbra (RTX 4090)', vramGB: 24, ramGB: 31, isUnifiedMemory: false },
  { key: 'corlin', name: 'Corlin (A100 SXM)', vramGB: 80, ramGB: 172, isUnifiedMemory: false },
  { key: 't4', name: 'NVIDIA T4 16GB', vramGB: 16, ramGB: 32, isUnifiedMemory: false },
  { key: 'a10', name: 'NVIDIA A10 24GB', vramGB: 24, ramGB: 64, isUnifiedMemory: false },
  { key: 'a100', name: 'NVIDIA A100 80GB', vramGB: 80, ramGB: 128, isUnifiedMemory: false },
]

/** The first preset with just these numbers. */
export function findHardwarePreset({ vramGB, ramGB, isUnifiedMemory }: ExplorerHardware): HardwarePreset | undefined {
  // The flag has to be compared too, since equal sizes do not imply one pool: 'ustel' has 94 and
  // 94 with separate memories.
  return EXPLORER_HARDWARE_PRESETS.find(preset => preset.vramGB === vramGB && preset.ramGB === ramGB && preset.isUnifiedMemory === isUnifiedMemory)
}
