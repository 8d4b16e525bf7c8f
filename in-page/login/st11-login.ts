/** Lets the login form ask 11번가 to keep the login. A field that this version of the page lacks is added. */
export function keepLogin() {
  const form = document.forms.namedItem('login_form')
  if (form === null) return
  const field = (id: string, type: string) => {
    const present = document.getElementById(id)
    if (present instanceof HTMLInputElement) return present
    const added = Object.assign(document.createElement('input'), { id, type, hidden: true })
    form.append(added)
    return added
  }
  field('lbAutoLogin', 'checkbox').checked = true
  Object.assign(field('soKeepLogin', 'hidden'), { name: 'soKeepLogin', value: 'on' })
}
