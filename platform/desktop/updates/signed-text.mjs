// Plain JavaScript, because the packager signs with it before anything is built.

/**
 * What a signature covers. The version is part of it: an old package must not come back under a new number, nor that of
 * another system under this one.
 */
export const signedText = (target, { version, file, size, sha512 }) =>
  [target, version, file, size, sha512].join('\n')
