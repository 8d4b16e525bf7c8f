/**
 * A service that must not work without its file. While that cannot be read, whoever needs the service tries again and
 * gets the error; a person can repair the file without a restart. `failed` hears why it is not there from the start.
 */
export function strict<Service>(build: () => Service, failed: (error: unknown) => void = () => {}) {
  let service: Service | undefined
  const get = () => (service ??= build())
  const built = () => service
  try {
    get()
  } catch (error) {
    failed(error)
  }
  return { get, built }
}
