import type { ContentPack, ItemStack, ModPack, StarterTemplate } from './model.ts'

const item = (itemId: string, name: string, qty: number): ItemStack => ({ itemId, name, qty })

export const vanillaMars: ModPack = {
  id: 'vanilla-mars',
  name: 'Vanilla Mars',
  description: 'Standard Martian gravity (-18 m/s²), classic outpost engineering.',
  gravity: -18,
  jumpVelocity: 7.8,
  moveSpeed: 7.5,
  roverTint: [0.22, 0.78, 0.94, 1],
  skyTint: [0.16, 0.08, 0.06, 1],
  ambientProvenance: 'procedural-synth',
  customItems: [],
}

const lowGravMars: ModPack = {
  id: 'low-grav-mars',
  name: 'Low-Grav Mars',
  description: 'Data-Pack Mod: 0.36× gravity, super jumps, nebula sky, Quantum Thruster items.',
  gravity: -6.5,
  jumpVelocity: 11.4,
  moveSpeed: 10.2,
  roverTint: [0.95, 0.42, 0.88, 1],
  skyTint: [0.06, 0.09, 0.2, 1],
  ambientProvenance: 'procedural-synth',
  customItems: [item('quantum_thruster', 'Quantum Thruster', 1), item('plasma_cell', 'Plasma Cell', 2)],
}

type StarterPiece = StarterTemplate['pieces'][number]

const onGround = (kind: StarterPiece['kind'], id: string, x: number, z: number): StarterPiece => ({
  id,
  kind,
  x,
  y: 0,
  z,
  rotY: 0,
})

const botGlbPath = '/assets/bot.glb'

const solarFarm: StarterTemplate = {
  id: 'mars-solar-farm',
  name: 'Mars Solar Farm Starter',
  description:
    'Ready-made frontier outpost with imported binary GLB utility bot, solar array, shelter walls, and starter supply chest.',
  seed: 'MARS-SOLAR-1',
  modPackId: vanillaMars.id,
  glbAssets: [botGlbPath],
  pieces: [
    onGround('rover_pad', 'starter-pad-1', 0, 0),
    ...[-6, -3, 3, 6].map((x, index) => onGround('solar_panel', `starter-solar-${index + 1}`, x, -5)),
    onGround('hab_wall', 'starter-hab-1', -4, 4),
    onGround('hab_wall', 'starter-hab-2', -2, 4),
    onGround('beacon', 'starter-beacon-1', 6, 4),
    onGround('chest', 'starter-chest-public', 2, 2),
  ],
  chests: [
    {
      pieceId: 'starter-chest-public',
      label: 'Community Solar Chest (Unlocked)',
      locked: false,
      items: [
        item('battery_cell', 'Battery Cell', 6),
        item('solar_shard', 'Solar Shard', 4),
        item('power_core', 'Power Core', 2),
      ],
    },
  ],
}

const frontier: StarterTemplate = {
  id: 'mars-42-frontier',
  name: 'Mars-42 Frontier',
  description: 'Deterministic Mars-42 basin with starter community chest and open build plateau.',
  seed: 'MARS-42',
  modPackId: vanillaMars.id,
  glbAssets: [botGlbPath],
  pieces: [onGround('chest', 'm42-chest-public', 3, 1), onGround('beacon', 'm42-beacon-1', -5, -4)],
  chests: [
    {
      pieceId: 'm42-chest-public',
      label: 'Outpost Chest (Unlocked)',
      locked: false,
      items: [item('battery_cell', 'Battery Cell', 5), item('mars_ore', 'Mars Ore', 8)],
    },
  ],
}

export const defaultContentPack: ContentPack = {
  id: 'vantrel-frontier',
  brandTitle: 'WORLDWRIGHT WORLDS',
  defaultWorldName: 'Mars-42 Outpost',
  defaultSeed: 'MARS-42',
  botAssetLabel: 'BOT GLB',
  botGlbPath,
  defaultModPackId: vanillaMars.id,
  alternateModPackId: lowGravMars.id,
  modPacks: [vanillaMars, lowGravMars],
  starterTemplates: [solarFarm, frontier],
}

/** What the maker of a world carries at first. */
export const starterInventory: readonly ItemStack[] = [
  item('battery_cell', 'Battery Cell', 4),
  item('solar_shard', 'Solar Shard', 4),
  item('power_core', 'Power Core', 2),
]

/** A pack that people have brought into the world goes before others of its id. An unknown id is plain Mars. */
export function resolveModPack(
  id: string,
  contentPack: ContentPack = defaultContentPack,
  customPacks: readonly ModPack[] = [],
): ModPack {
  const packs = [...customPacks, ...contentPack.modPacks, ...defaultContentPack.modPacks]
  return packs.find((pack) => pack.id === id) ?? vanillaMars
}

export function resolveStarterTemplate(
  id: string,
  contentPack: ContentPack = defaultContentPack,
): StarterTemplate | undefined {
  return [...contentPack.starterTemplates, ...defaultContentPack.starterTemplates].find(
    (template) => template.id === id,
  )
}
