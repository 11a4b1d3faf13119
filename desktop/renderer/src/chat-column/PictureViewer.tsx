import { Dialog, DialogContent, DialogTitle } from '../components/ui/dialog'

export const PictureViewer = (props: { address: string | null; title: string; onClose: () => void }) => (
  <Dialog open={props.address !== null} onOpenChange={open => !open && props.onClose()}>
    {/* The cross stands beside the picture: on it, it could not be seen. */}
    <DialogContent className="max-h-[90vh] w-auto max-w-[90vw] px-12 py-[calc(2.5vh-1px)]">
      <DialogTitle className="sr-only">{props.title}</DialogTitle>
      {props.address && <img src={props.address} alt="" className="mx-auto max-h-[85vh] object-contain" />}
    </DialogContent>
  </Dialog>
)
