// Who has an account, and those that a new server begins with.

export type Account = {
  id: string
  name: string
  email: string
  username: string
  uid?: string
  role?: 'admin'
  localAi?: boolean
  runCommands?: boolean
  disabled?: boolean
  /** Missing until the password is changed: seeded accounts have `seedPassword`. */
  password?: { salt: string; hash: string }
}

export const seedPassword = 'lumaquill'

export const seeds: Account[] = [
  { id: 'm_mei', name: 'Mei Lin', email: 'mei@lumaquill.example', username: 'mei', uid: '100248' },
  {
    id: 'm_ada',
    name: 'Ada Frost',
    email: 'ada@lumaquill.example',
    username: 'ada',
    uid: '100001',
    role: 'admin',
    localAi: false,
    runCommands: true,
  },
  { id: 'm_otto', name: 'Otto Berg', email: 'otto@lumaquill.example', username: 'otto', disabled: true },
]
