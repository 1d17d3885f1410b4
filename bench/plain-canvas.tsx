/*
 * Puts a `show` function on `window`, so that whoever drives the page can hand it a board. The
 * board goes to a component that maps its nodes and edges to the library's shape, and all calls
 * render into one root that covers the window.
 */
import { Background, ConnectionMode, Controls, MiniMap, ReactFlow } from "@xyflow/react";
import { createRoot } from "react-dom/client";
import type { BlueprintBoard } from "../common/records/blueprint.js";
import "@xyflow/react/dist/style.css";

/** A board as the library draws it by default. */
function PlainCanvas({ nodes, edges }: BlueprintBoard) {
  // The default props give only the starting state. From then on the library keeps the nodes and
  // edges itself.
  return (
    <ReactFlow
      defaultNodes={nodes.map(({ id, name, x, y }) => ({ id, position: { x, y }, data: { label: name } }))}
      defaultEdges={edges.map(({ id, label, source, target }) => ({
        ...{ id, label, source: source.nodeId, target: target.nodeId },
      }))}
      connectionMode={ConnectionMode.Loose}
      fitView
      minZoom={0.05}
    >
      <Background />
      <MiniMap />
      <Controls />
    </ReactFlow>
  );
}

const container = document.createElement("div");
container.style.cssText = "position: fixed; inset: 0";
document.body.append(container);
const root = createRoot(container);

/** Shows a board, or clears the page if there is none. */
const show = (board?: BlueprintBoard) => root.render(board && <PlainCanvas {...board} />);
Object.assign(window, { show });
