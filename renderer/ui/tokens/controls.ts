/** The colours, sizes and variants in which styled controls come. */
export const controlColors = [
  'primary',
  'secondary',
  'danger',
  'success',
  'warning',
  'caution',
  'discovery',
  'info',
] as const
export const controlSizes = ['3xs', '2xs', 'xs', 'sm', 'md', 'lg', 'xl', '2xl', '3xl'] as const
export const controlVariants = ['solid', 'soft', 'outline', 'ghost'] as const

/**
 * Each type is read off its list, so a name added to the list is allowed at once. Without `as
 * const` the types would widen to `string`.
 */
export type ControlColor = (typeof controlColors)[number]
export type ControlSize = (typeof controlSizes)[number]
export type ControlVariant = (typeof controlVariants)[number]
