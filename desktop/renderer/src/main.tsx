import { useEffect, useState } from 'react'
import { createRoot } from 'react-dom/client'
import { asString, isRecord } from '../../../shared/narrow'
import type { Bridge, ServerAnswer } from '../../bridge/contract'
import './app.css'

declare const lumaquill: Bridge

const memberName = (answer: ServerAnswer) =>
  answer.status === 200 && isRecord(answer.json.member) ? asString(answer.json.member.name) : null

function App() {
  const [name, setName] = useState<string | null>(null)
  const [code, setCode] = useState('')
  const [notice, setNotice] = useState('')

  const seeWhoIsHere = () => lumaquill.api('GET', '/api/me').then(answer => setName(memberName(answer)))
  const finish = (answer: ServerAnswer) => {
    setNotice(answer.status === 200 ? '' : asString(answer.json.code) || `Status ${answer.status}`)
    seeWhoIsHere()
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for the page's life
  useEffect(() => {
    seeWhoIsHere()
    return lumaquill.onWebSignedIn(finish)
  }, [])

  return (
    <main className="flex h-screen flex-col items-center justify-center gap-4 text-sm">
      {name ? (
        <>
          <p>Signed in as {name}</p>
          <button type="button" onClick={() => lumaquill.signOut().then(seeWhoIsHere)}>
            Sign out
          </button>
        </>
      ) : (
        <>
          <button type="button" onClick={() => lumaquill.webSignIn('en').then(finish)}>
            Sign in
          </button>
          <input value={code} onChange={event => setCode(event.target.value)} placeholder="Sign-in code" />
          <button type="button" onClick={() => lumaquill.webSignInCode(code).then(finish)}>
            Use code
          </button>
        </>
      )}
      <p role="alert">{notice}</p>
    </main>
  )
}

createRoot(document.getElementById('root')!).render(<App />)
