export interface TypedAccount {
  username: string
  password: string
}

class Field {
  value = ''
  checked = true
  focus() {}
  dispatchEvent() {}
}

/** Two fields and a button, for the scripts that log in without a person. Simulated pages have no other elements. */
export class LoginForm {
  readonly #username = new Field()
  readonly #password = new Field()
  readonly #button

  /** `send`: what the page's own script does when the button is clicked. */
  constructor(send: (typed: TypedAccount) => void) {
    this.#button = {
      textContent: '로그인',
      matches: () => false,
      click: () => send({ username: this.#username.value, password: this.#password.value }),
    }
  }

  /** What scripts find by its name. */
  readonly names = { HTMLInputElement: Field, Event }

  readonly elements = {
    querySelector: (selector: string) => {
      if (selector.includes('submit')) return this.#button
      return /password/i.test(selector) ? this.#password : this.#username
    },
    querySelectorAll: () => [this.#button],
  }
}
