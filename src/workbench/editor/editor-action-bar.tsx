import { Play } from 'lucide-react'
import { shortcut } from '../commands/shortcut'
import { runCommand } from '../commands/run-command'
import { Button } from '../ui/button'
import { Strip } from '../ui/strip'

export function EditorActionBar() {
  return (
    <Strip className="bg-background">
      <Button size="pill" onClick={() => runCommand('runQuery')}>
        <Play className="fill-accent text-accent" />
        Run <span className="text-12 text-fg-2">{shortcut('runQuery')}</span>
      </Button>
    </Strip>
  )
}
