// How a subject writes down its calls and pushes: each name once, with its types, in an object that also lives on
// as the list of names.

/** A call as the page makes it. The answer comes as a promise. */
export type Call<Ask extends (...args: never[]) => unknown> = { readonly ask?: Ask }
export const call = <Ask extends (...args: never[]) => unknown>(): Call<Ask> => ({})

/** An event from the core. `void` ones carry nothing. */
export type Pushed<Payload> = { readonly payload?: (payload: Payload) => void }
export const pushed = <Payload>(): Pushed<Payload> => ({})
