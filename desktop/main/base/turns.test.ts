/*
 * Checks in which order queued asynchronous work starts and who gets a slot next. Three of the
 * tests keep one work open through a promise from `held`, queue more behind it, release it and
 * compare the order that the works pushed into an array. The fourth lets a work fail and sees that
 * its slot is free again.
 */
import { expect, test } from 'vitest'
import { beside, slots, soughtSlots } from './turns'

/**
 * A zero timer fires after the promise callbacks already queued, so whatever may start by then has
 * started.
 */
const tick = () => new Promise(resolve => setTimeout(resolve, 0))

function held() {
  let release = () => {}
  const done = new Promise<void>(resolve => {
    release = resolve
  })
  return { done, release }
}

test('a waiter can be cancelled, and the slot then goes to the next in line', async () => {
  const inSlot = slots(1)
  const first = held()
  const order: string[] = []
  const running = inSlot(() => first.done)
  const stop = new AbortController()
  const given = inSlot(async () => order.push('cancelled one ran'), stop.signal)
  const third = inSlot(async () => order.push('third'))
  stop.abort()
  await expect(given).rejects.toThrow('cancelled')
  first.release()
  // The slot is handed on in a promise callback that has not run yet, so `free` is still 0 and
  // this one queues behind 'third'.
  const late = inSlot(async () => order.push('late'))
  await Promise.all([running, third, late])
  expect(order).toEqual(['third', 'late'])
  await expect(inSlot(async () => 1, stop.signal)).rejects.toThrow('cancelled')
})

test('a failed work gives its slot back', async () => {
  const inSlot = slots(1)
  await expect(inSlot(async () => Promise.reject(new Error('no')))).rejects.toThrow('no')
  await expect(inSlot(async () => 7)).resolves.toBe(7)
})

test('what somebody looks at overtakes all that wait, and keeps its order', async () => {
  const { inSlot, seek } = soughtSlots(1)
  const first = held()
  const order: string[] = []
  const all = [inSlot('a', () => first.done)]
  for (const key of ['b', 'c', 'd', 'e']) all.push(inSlot(key, async () => void order.push(key)))
  // Sought within the same second, d and e get one rank, and d leads as the earlier in line; b and
  // c have rank 0.
  seek('d')
  seek('e')
  first.release()
  await Promise.all(all)
  expect(order.join('')).toBe('debc')
})

test('work that runs alone waits for all before it, and all after it wait for it', async () => {
  const run = beside()
  const order: string[] = []
  const slow = held()
  const alone = held()
  const one = run(false, async () => {
    order.push('side 1')
    await slow.done
    throw new Error('ignored by later turns')
  })
  const two = run(false, async () => order.push('side 2'))
  const three = run(true, async () => {
    order.push('alone')
    await alone.done
  })
  const four = run(false, async () => order.push('side 3'))
  await tick()
  expect(order).toEqual(['side 1', 'side 2'])
  slow.release()
  await expect(one).rejects.toThrow()
  await tick()
  expect(order).toEqual(['side 1', 'side 2', 'alone'])
  alone.release()
  await Promise.all([two, three, four])
  expect(order.at(-1)).toBe('side 3')
})
