/** Models that hold no more tokens than this have no tools to remember with, and shorter instructions. */
export const smallWindow = 16_384
