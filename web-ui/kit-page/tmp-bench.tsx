import { createRoot } from "react-dom/client";
import { useState } from "react";
import { DragArea } from "../kit/drag/drag-area.js";
import { DragItem } from "../kit/drag/drag-item.js";
import { DragList } from "../kit/drag/drag-list.js";
import { SurfaceCard } from "../kit/surface-card.js";
function Board({ count }: { count: number }) {
  const [n] = useState(() => [0, 1, 2, 3].map((c) => Array.from({ length: count / 4 }, (_, i) => `${c}-${i}`)));
  return (
    <DragArea onDrop={() => {}}>
      <div className="fixed inset-0 z-100 flex gap-3 bg-bg">
        {n.map((cards, c) => (
          <DragList key={c} id={`c${c}`} kind="card" label={`c${c}`} className="flex w-60 flex-col overflow-y-auto gap-2">
            {cards.map((card) => (
              <DragItem key={card} id={card} label={card}>
                <SurfaceCard tabIndex={0} id={`x${card}`} className="p-3">{Array.from({length: 15}, (_, i) => <p key={i}>line {i} of {card}</p>)}</SurfaceCard>
              </DragItem>
            ))}
          </DragList>
        ))}
      </div>
    </DragArea>
  );
}
const div = document.createElement("div");
document.body.append(div);
createRoot(div).render(<Board count={Number(new URLSearchParams(location.search).get("count"))} />);
