import { join } from 'node:path'

/** A store's own file in a folder. A store id may be any text, so it never becomes a path as it is. */
export const storeFile = (folder: string, storeId: string, ending = '.json'): string =>
  join(folder, `${storeId.replaceAll(/[^A-Za-z0-9_-]/g, '_')}${ending}`)
