import { Dialog, DialogContent, DialogTitle } from '../components/ui/dialog'

export const PictureViewer = (props: { address: string | null; title: string; onClose: () => void }) => (
  <Dialog open={props.address !== null} onOpenChange={open => !open && props.onClose()}>
    <DialogContent className="max-h-[90vh] w-auto max-w-[90vw]">
      <DialogTitle className="sr-only">{props.title}</DialogTitle>
      {props.address && <img src={props.address} alt="" className="mx-auto max-h-[85vh] object-contain" />}
    </DialogContent>
  </Dialog>
)
