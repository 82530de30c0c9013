import type { LocalGpuDevice } from '#shared/contracts/local-model.ts'

export type GpuVendor = LocalGpuDevice['vendor']

/** By PCI id. */
const vendorNames: Readonly<Record<string, GpuVendor>> = {
  apple: 'apple',
  '0x106b': 'apple',
  nvidia: 'nvidia',
  '0x10de': 'nvidia',
  amd: 'amd',
  '0x1002': 'amd',
  '0x1022': 'amd',
  intel: 'intel',
  '0x8086': 'intel',
}

const productNames: readonly (readonly [GpuVendor, RegExp])[] = [
  ['apple', /apple/],
  ['nvidia', /nvidia|geforce|rtx|tesla|quadro|\b(gb10|gb200|gh200|h100|h200|a100|b200)\b/],
  ['amd', /amd|radeon|ryzen/],
  ['intel', /intel|arc|iris/],
]

/** `vendor` is a name or a PCI id; without a known one the product's name decides. */
export function detectGpuVendor(vendor: string | undefined, productName = ''): GpuVendor {
  const name = productName.toLowerCase()
  return (
    vendorNames[vendor?.trim().toLowerCase() ?? ''] ??
    productNames.find(([, pattern]) => pattern.test(name))?.[0] ??
    'unknown'
  )
}
