/**
 * Returns only if the folder, or its nearest existing parent, is writable.
 */
export declare function needRightTo(folder: string): void
