// What the window shows of a newer version.
export const UpdateEntry = (_props: object) => null
export const UpdateRequired = () => null
