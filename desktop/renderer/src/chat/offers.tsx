// What a screen offers to have done by the chat.
export const OfferIdeas = (_offer: { project: string; ideas: string[] }) => null
export type EraseOffer = { project: string; title: string; busy: boolean; run: () => void }
export const OfferErase = (_props: { offer: EraseOffer | null }) => null
