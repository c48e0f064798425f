/** The Linux desktop. */
import { createHeadlessShell } from '../headless.js';
import type { Shell } from '../types.js';

export function createLinuxShell(): Shell {
  return createHeadlessShell();
}
