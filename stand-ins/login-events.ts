import type { Site } from './server'

interface Logins<Account, Mode, Name> {
  accounts: readonly Account[]
  /** The field with which an account logs in. */
  name: Name
  /** What may follow the password. */
  modes: readonly Mode[]
  logOut: (account: Account) => void
}

/** Lets a person end logins and decide how the next ones go. Returns a function that finds an account by its name. */
export function loginEvents<
  Mode extends string,
  Name extends string,
  Account extends { mode: Mode } & Record<Name, string>,
>(site: Site<any>, { accounts, name, modes, logOut }: Logins<Account, Mode, Name>) {
  const account = (wanted = '') => {
    const found = accounts.find((other) => other[name] === wanted)
    if (!found) throw new Error(`no account has the ${name} ${wanted}`)
    return found
  }
  site.event('login-ends', {
    title: 'A login ends',
    fields: [name],
    run: (input) => logOut(account(input[name])),
  })
  site.event('login-mode', {
    title: `What follows the password at the next logins: ${modes.join(', ')}`,
    fields: [name, 'mode'],
    run: (input) => {
      const mode = modes.find((other) => other === input.mode)
      if (!mode) throw new Error(`no login mode is called ${input.mode}`)
      account(input[name]).mode = mode
    },
  })
  return account
}
