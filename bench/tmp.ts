/*
 * Measures the first paint once and prints what came out.
 */
import { measureFirstPaint } from './first-paint.ts'
console.log(await measureFirstPaint())
