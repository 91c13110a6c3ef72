// The 3D engine, as little of it as the office needs. Some parts only register themselves.
import "@babylonjs/core/Animations/animatable.js";
import "@babylonjs/core/Engines/Extensions/engine.dynamicTexture.js";
import "@babylonjs/core/Materials/Textures/baseTexture.polynomial.js";
import "@babylonjs/core/Meshes/thinInstanceMesh.js";
import "@babylonjs/loaders/glTF/glTFFileLoader.js";
import "@babylonjs/loaders/glTF/2.0/glTFLoader.js";

export { BakedVertexAnimationManager } from "@babylonjs/core/BakedVertexAnimation/bakedVertexAnimationManager.js";
export { Engine } from "@babylonjs/core/Engines/engine.js";
export { LoadAssetContainerAsync } from "@babylonjs/core/Loading/sceneLoader.js";
export { PBRMaterial } from "@babylonjs/core/Materials/PBR/pbrMaterial.js";
export { RawTexture } from "@babylonjs/core/Materials/Textures/rawTexture.js";
export { Matrix, Quaternion, Vector3 } from "@babylonjs/core/Maths/math.vector.js";
export { Mesh } from "@babylonjs/core/Meshes/mesh.js";
export { VertexData } from "@babylonjs/core/Meshes/mesh.vertexData.js";
export { Scene } from "@babylonjs/core/scene.js";
